import type { Page } from "playwright-core";
import { SCENE_ACCOUNT_PATH } from "../local/service/scenes/accountPage";
import { FRAMED_VIEW, readFaces, untilCube } from "./support/cubeFaces";
import { assert, until } from "./support/expect";
import {
  attendMeeting,
  joinMeetingAsGuest,
  openMeeting,
  openMeetingAsGuest,
  SMALL,
} from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { clickOverlayControl } from "./support/stagePixels";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const ADMIN = "noel@example.com";
const MEETING = "models";

/** The 3D library with its decoder is by far the largest script. */
const hasSceneCode = (page: Page) =>
  page.evaluate(() =>
    (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).some(
      ({ name, decodedBodySize }) => name.endsWith(".js") && decodedBodySize > 2_000_000,
    ),
  );

export default scenario(
  "present-scene",
  async (harness) => {
    const { control } = harness;
    const display = await openVirtualDisplay(harness);
    const [desktop, admin] = await Promise.all([
      harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
      openMeeting(harness, ADMIN, MEETING, SMALL),
    ]);
    // The page forgets each minute what it has loaded, and hasSceneCode reads that.
    await admin.evaluate(() => {
      performance.clearResourceTimings = () => {};
    });
    await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
    await attendMeeting(harness, PRESENTER, MEETING);
    const page = await desktop.page();
    const presenter = await openConsole(harness, page, PRESENTER);
    const { button } = presenter;
    const seat = async () => (await control.listSeats())[0];

    harness.step("a code is denied, another one allowed");
    const browser = await (await harness.person()).newPage();
    const usedCodes = new Set<string>();
    const decide = async (decision: "Allow" | "Deny") => {
      const code = await until("there is a new code", async () => {
        const shown = (await page.getByTestId("miris-user-code").textContent()) ?? "";
        return /^[A-Z-]{9}$/.test(shown) && !usedCodes.has(shown) && shown;
      });
      usedCodes.add(code);
      await button("Connect Miris account").click();
      await browser.goto(SCENE_ACCOUNT_PATH);
      await browser.getByLabel("Code").fill(code);
      await browser.getByRole("button", { name: "Continue" }).click();
      await browser.getByRole("button", { name: decision }).click();
    };
    const openMiris = async () => {
      await button(/^App integrations/).click();
      await button(/^Miris/).click();
    };
    await openMiris();
    await decide("Deny");
    await presenter.hears("Miris authorization was denied");
    await decide("Allow");

    harness.step("the second page of assets comes on request; one that is processing can't be chosen");
    const assets = page.getByTestId("miris-asset-list");
    const asset = (name: string) => assets.getByRole("button", { name });
    await asset("Colour cube").waitFor();
    assert.ok(await asset("Harbour scan").isDisabled());
    await assets.getByRole("button", { name: "Load more" }).click();
    await asset("Double helix").waitFor();
    await page.getByPlaceholder("Search assets…").fill("cube");
    await asset("Torus knot").waitFor({ state: "detached" });
    const choose = async (name: string) => {
      await asset(name).click();
      await button("Continue").click();
      await button(name).or(page.getByText(name)).first().waitFor();
    };
    await choose("Colour cube");

    harness.step(
      "the console presents it; a viewer and a guest see three faces, and so does the admin's tile",
    );
    assert.ok(!(await hasSceneCode(admin)), "a meeting without a scene loads no 3D code");
    await presenter.start();
    await untilCube(admin, FRAMED_VIEW, "the admin's stage");
    assert.ok(await hasSceneCode(admin));
    await harness.screenshot(admin, "stage");
    const tile = admin.getByRole("img", { name: "stream thumbnail" });
    await until("the tile shows the cube", async () => {
      const url = (await tile.count()) > 0 ? await tile.getAttribute("src") : null;
      return url && (await facesOfJpeg(admin, url)) === FRAMED_VIEW;
    });
    const guest = await openMeetingAsGuest(harness, "Kim", MEETING, SMALL);
    await guest.getByRole("button", { name: "OK" }).click();
    await untilCube(guest, FRAMED_VIEW, "the guest's stage");
    await guest.context().close();

    harness.step("who doesn't see the scene reads why, and the admin how many see it");
    const watching = (text: string) =>
      until(`the admin reads "${text}"`, async () => {
        await admin.mouse.move(300, 150);
        await admin.mouse.move(310, 160);
        return (await admin.getByText(text).count()) > 0;
      });
    const room = (await seat())?.roomId;
    const flat = await harness.person(SMALL);
    await flat.addInitScript(() => {
      HTMLCanvasElement.prototype.getContext = () => null;
    });
    const old = await flat.newPage();
    await joinMeetingAsGuest(old, "Olga", MEETING);
    await old.getByText("This device can't show 3D scenes").waitFor();
    await control.setSceneFault(PRESENTER, { brokenScenes: 1 });
    const unlucky = await openMeetingAsGuest(harness, "Uma", MEETING, SMALL);
    await unlucky.getByText("3D preview failed to load").waitFor();
    await watching("1 out of 3 active viewers");
    await harness.screenshot(old, "unsupported");
    await unlucky.getByRole("button", { name: "OK" }).click();
    // The file is on its way for a while.
    let arrive = () => {};
    const hasArrived = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    await unlucky.route("**/local/scenes/*", async (route) => {
      await hasArrived;
      await route.continue();
    });
    await unlucky.getByRole("button", { name: "Retry" }).click();
    await unlucky.getByText("Loading remote stream").waitFor();
    arrive();
    await untilCube(unlucky, FRAMED_VIEW, "the guest after Retry");
    await watching("2 out of 3 active viewers");
    for (const one of [old, unlucky]) await one.context().close();

    harness.step("five pauses leave one canvas, and no more workers than the first");
    const toggle = (name: string) =>
      clickOverlayControl(admin, (options) => admin.getByRole("button", { name }).click(options));
    const pauseAndShow = async () => {
      await toggle("Pause preview");
      await admin.getByText("Preview paused").waitFor();
      assert.equal(await admin.locator("canvas").count(), 0);
      await toggle("Show preview");
      await untilCube(admin, FRAMED_VIEW, "the admin's stage");
    };
    await pauseAndShow();
    const workers = admin.workers().length;
    for (let round = 2; round <= 5; round++) await pauseAndShow();
    assert.equal(await admin.locator("canvas").count(), 1);
    await until(`no more than ${workers} workers are left`, () => admin.workers().length <= workers);

    harness.step("the viewer key is refused to a stranger, and the scene after Stop");
    const stranger = await openMeeting(harness, "tess@harbour.example", "elsewhere", SMALL);
    const keyStatus = (person: Page) =>
      person.evaluate(async (id) => (await fetch(`/api/v1/miris/streams/${id}/viewer-key`)).status, room);
    assert.equal(await keyStatus(stranger), 404);
    assert.equal(await keyStatus(admin), 200);
    await stranger.context().close();

    harness.step("a switch to another scene without a stop");
    await openMiris();
    await page.getByText("goes live in the meeting").waitFor();
    await choose("Torus knot");
    await until("the room shows the other scene", async () => {
      const metadata = (await control.listEvents("stream-started")).at(-1)?.data as {
        mirisMetadata?: { assetId: string };
      };
      return metadata?.mirisMetadata?.assetId === "torus-knot";
    });
    await admin.getByTestId("miris-scene-viewer").waitFor();

    harness.step("the same scene is chosen again, gets the same room, and is loaded anew");
    await control.reuseRooms(true);
    const loadedAnew = Promise.all([admin, page].map((one) => one.waitForRequest("**/viewer-key")));
    await openMiris();
    await choose("Torus knot");
    await loadedAnew;
    await control.reuseRooms(false);

    harness.step("a window takes its place without a stop");
    display.openWindow("Storyboard", "gold");
    await presenter.pick("Storyboard");
    await admin.locator("video").waitFor();
    await admin.getByTestId("miris-scene-viewer").waitFor({ state: "detached" });
    assert.equal(await keyStatus(admin), 404);

    harness.step("a scene takes the place of a window at once, and ends when its seat is taken elsewhere");
    await openMiris();
    await choose("Colour cube");
    await admin.getByTestId("miris-scene-viewer").waitFor();
    await control.endSeat(PRESENTER, "superseded");
    await button("Start presenting").waitFor();
    await admin.getByTestId("miris-scene-viewer").waitFor({ state: "detached" });
    await desktop.stop();
    await admin.context().close();

    harness.step("the 3D code can't be loaded at first; Retry brings the scene, started from the meeting");
    await control.connectSceneAccount(ADMIN);
    const room2 = await openMeeting(harness, ADMIN, MEETING, { viewport: { width: 900, height: 640 } });
    let hasFailed = false;
    await room2.route(/SceneStage/, (route) => {
      if (hasFailed) return route.continue();
      hasFailed = true;
      return route.abort();
    });
    const openPopover = () =>
      clickOverlayControl(room2, (options) =>
        room2.getByRole("button", { name: /^File buffer/ }).click(options),
      );
    await openPopover();
    await room2.getByRole("button", { name: /^App integrations/ }).click();
    await room2.getByRole("button", { name: /^Miris/ }).click();
    await room2.getByTestId("miris-asset-list").getByRole("button", { name: "Colour cube" }).click();
    await room2.getByText("goes live in the meeting").waitFor();
    await room2.getByRole("button", { name: "Continue" }).click();
    await room2.getByRole("alert").filter({ hasText: "3D preview failed to load" }).waitFor();
    await harness.screenshot(room2, "failed");
    await room2.getByRole("button", { name: "Retry" }).click();
    await untilCube(room2, FRAMED_VIEW, "the stage after Retry");
    await openPopover();
    await harness.screenshot(room2, "popover");
    await room2.getByRole("button", { name: "Stop presenting" }).click();
    await harness.untilSeatIsFree();
    await room2.getByText("No active presentations").waitFor();
  },
  { limitMs: 600_000 },
);

/** The page decodes it: a thumbnail is a JPEG. */
async function facesOfJpeg(page: Page, url: string): Promise<string> {
  const png = await page.evaluate(async (source) => {
    const image = Object.assign(new Image(), { src: source });
    await image.decode();
    const canvas = Object.assign(document.createElement("canvas"), {
      width: image.width,
      height: image.height,
    });
    canvas.getContext("2d")?.drawImage(image, 0, 0);
    return canvas.toDataURL("image/png");
  }, url);
  return readFaces(Buffer.from(png.split(",")[1] ?? "", "base64")).faces;
}
