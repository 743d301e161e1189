import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { writeTestFilm } from "../local/media/testFilm";
import { openCountingTab } from "./support/countingTab";
import { FRAMED_VIEW, untilCube } from "./support/cubeFaces";
import { assert, pause, until } from "./support/expect";
import { openMeetingInFirefox } from "./support/firefox";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { type OpenResources, resourcesOf, watchResources } from "./support/openResources";
import { presentPanel } from "./support/presentPanel";
import { frameOnScreen, type Viewer } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const BROWSER_PRESENTER = "mara@example.com";
const ADMIN = "noel@example.com";
const MEETING = "dailies";
const CLOUD_FILM = "Harbour at dawn.mp4";
/** The cloud film's burnt-in numbers begin here. */
const CLOUD_FRAME = 2000;
/** So far apart are the numbers of the other films, so that none is taken for the one before. */
const FILM_FRAMES = 500;

function drawPlain([red, green, blue]: readonly [number, number, number]): Buffer {
  const image = new PNG({ width: 480, height: 270 });
  for (let at = 0; at < image.data.length; at += 4) image.data.set([red, green, blue, 255], at);
  return PNG.sync.write(image);
}

async function centreColour(viewer: Viewer): Promise<string> {
  const centre = () => ({
    x: Math.floor(innerWidth / 2),
    y: Math.floor(innerHeight / 2),
    width: 1,
    height: 1,
  });
  const clip = await viewer.evaluate(centre, undefined);
  const [red = 0, green = 0, blue = 0] = PNG.sync.read(await viewer.screenshot({ clip })).data;
  if (red > 180 && green > 150 && blue < 90) return "gold";
  if (blue > 180 && red < 90 && green < 90) return "blue";
  return `${red}, ${green}, ${blue}`;
}

export default scenario(
  "whole-meeting",
  async (harness) => {
    const { control } = harness;
    const folder = await harness.temporaryFolder();
    const display = await openVirtualDisplay(harness, { width: 1920, height: 1080 });
    // Beside the console: nothing keeps the video of a window that lies under another.
    for (const [title, colour, top] of [
      ["Storyboard", [255, 215, 0], 100],
      ["Callsheet", [0, 0, 255], 500],
    ] as const) {
      const file = join(folder, `${title}.png`);
      await writeFile(file, drawPlain(colour));
      await (await display.openImage(title, file)).move(1200, top);
    }
    const film = (name: string, index: number) =>
      writeTestFilm(join(folder, name), { seconds: 20, firstNumber: index * FILM_FRAMES });
    const [take, reel, scene, master] = await Promise.all(
      ["take.mp4", "reel.mp4", "scene.mp4", "master.mp4"].map(film),
    );
    assert.ok(take && reel && scene && master);
    await Promise.all([control.connectStorage(PRESENTER, "iconik"), control.connectSceneAccount(PRESENTER)]);

    harness.step("two viewers, one in Firefox, a presenter with the desktop app, and one with a browser");
    const chromium = await openMeeting(harness, ADMIN, MEETING);
    await chromium.addInitScript(watchResources);
    await chromium.reload();
    const firefox = await openMeetingInFirefox(harness, "tess@harbour.example", MEETING);
    const viewers: Record<string, Viewer> = { chromium, firefox };
    for (const viewer of Object.values(viewers)) {
      await viewer.evaluate(() => void Object.assign(window, { wasNotReloaded: true }), undefined);
    }
    for (const person of [PRESENTER, BROWSER_PRESENTER]) {
      await control.setPermissions(MEETING, person, { canPresent: true });
    }
    const [desktop, browser] = await Promise.all([
      harness.desktop({ headless: false, env: { DISPLAY: display.name } }),
      openMeeting(harness, BROWSER_PRESENTER, MEETING, { capture: { tab: "Counting" } }),
      attendMeeting(harness, PRESENTER, MEETING),
    ]);
    const console = await openConsole(harness, await desktop.page(), PRESENTER);
    const { page, button, fileRow } = console;
    await chromium.getByText("No active presentations").waitFor();
    const before = await resourcesOf(chromium);

    /** Every viewer shows the source, and only its presentation holds a seat. */
    async function everybodySees(what: string, shows: (viewer: Viewer) => Promise<boolean>): Promise<void> {
      await Promise.all(
        Object.entries(viewers).map(([name, viewer]) =>
          until(`${name} shows ${what}`, () => shows(viewer), { everyMs: 300 }),
        ),
      );
      assert.equal((await control.listSeats()).length, 1, `one seat while ${what} is shown`);
      // A former source that is still received would be heard.
      await until(`nothing else plays beside ${what}`, async () => {
        const { connections, media } = await resourcesOf(chromium);
        return media <= 1 && connections <= 1;
      });
    }
    /** A new version of the service is deployed: the pages come back to it, and nothing has ended. */
    async function outlastsRestart(what: string, shows: (viewer: Viewer) => Promise<boolean>): Promise<void> {
      const [seat] = await control.listSeats();
      await harness.restartService({ downMs: 3_000 });
      await until(`the presenter of ${what} is heard again`, async () => {
        const [beat] = await control.listEvents("publisher-heartbeat");
        return beat?.callerId === seat?.userId;
      });
      await everybodySees(what, shows);
      assert.equal((await control.listSeats())[0]?.roomId, seat?.roomId);
    }
    const seesFrame = (frame: number) => async (viewer: Viewer) => (await frameOnScreen(viewer)) === frame;
    const seesColour = (colour: string) => async (viewer: Viewer) => (await centreColour(viewer)) === colour;
    const presentRow = (path: string) => fileRow(path).filter({ hasText: /Ready/ }).click();

    harness.step("a window, live");
    await console.addFiles(take);
    await console.setBuffering("Buffer with S3");
    await console.addFiles(reel);
    // Complete: live video needs the bandwidth, and would ask before it cancels the upload.
    await fileRow(reel).filter({ hasText: /until/ }).waitFor();
    await console.pick("Storyboard");
    await console.start();
    await everybodySees("the window", seesColour("gold"));
    await outlastsRestart("the window", seesColour("gold"));

    harness.step("a file in real time, then a buffered one, then one from cloud storage");
    await presentRow(take);
    await everybodySees("the real-time file", seesFrame(0));
    await presentRow(reel);
    await until("the buffered file has a record", async () => {
      const [seat] = await control.listSeats();
      return (await control.listPlaybackRecords(seat?.roomId ?? "")).at(-1)?.pipe === "hls";
    });
    await everybodySees("the buffered file", seesFrame(FILM_FRAMES));
    await outlastsRestart("the buffered file", seesFrame(FILM_FRAMES));
    await button(/^App integrations/).click();
    await button(/^Iconik/).click();
    for (const name of ["Northlight Pictures", "Features", "The Long Tide"]) await button(name).click();
    await button(`Prepare ${CLOUD_FILM}`).click();
    // The list stays as it is while the pointer rests on it.
    await page.mouse.move(0, 0);
    await page
      .getByRole("region", { name: /^Ready to present/ })
      .getByRole("button")
      .filter({ hasText: CLOUD_FILM })
      .click();
    await everybodySees("the cloud file", seesFrame(CLOUD_FRAME));

    harness.step("a window through the buffer, then a 3D scene");
    await console.setScreenshareBuffering(true);
    await console.pick("Callsheet");
    await everybodySees("the buffered window", seesColour("blue"));
    await outlastsRestart("the buffered window", seesColour("blue"));
    // Back from the provider to the list.
    await page
      .getByRole("complementary", { name: "App integrations" })
      .getByRole("button", { name: "App integrations" })
      .click();
    await button(/^Miris/).click();
    await page.getByTestId("miris-asset-list").getByRole("button", { name: "Colour cube" }).click();
    await button("Continue").click();
    const seesScene = async () => {
      await untilCube(chromium, FRAMED_VIEW, "chromium");
      await firefox.waitForText("This device can't show 3D scenes");
      return true;
    };
    await seesScene();
    await outlastsRestart("the scene", seesScene);
    await console.stop();
    await Promise.all([
      chromium.getByText("No active presentations").waitFor(),
      firefox.waitForText("No active presentations"),
    ]);

    harness.step("a channel, and a protected file after DRM was switched on");
    await console.setBuffering("Buffer without caching");
    await console.addFiles(scene);
    await presentRow(scene);
    await console.stepPreview(2);
    await console.start();
    await everybodySees("the channel", seesFrame(2 * FILM_FRAMES + 2));
    await button("Security settings").click();
    await page.getByRole("switch", { name: "DRM" }).click();
    await button("Turn on").click();
    await console.addFiles(master);
    await presentRow(master);
    await everybodySees("the protected file", async (viewer) => {
      const isProtected = () => Boolean(document.querySelector("video")?.mediaKeys);
      return (
        (await viewer.evaluate(isProtected, undefined)) && (await frameOnScreen(viewer)) === 3 * FILM_FRAMES
      );
    });
    await console.stop();

    harness.step("a tab of somebody else's browser, which encodes H.264 in hardware");
    await browser.evaluate(labelAsHighProfile);
    await openCountingTab(browser.context(), "Counting");
    const panel = presentPanel(browser);
    await panel.open();
    await panel.pickScreen();
    await panel.start();
    const counted = new Map<Viewer, Set<number>>();
    const seesCounting = async (viewer: Viewer) => {
      const seen = counted.get(viewer) ?? new Set();
      counted.set(viewer, seen.add(await frameOnScreen(viewer)));
      return seen.size > 3;
    };
    await everybodySees("the tab", seesCounting);
    counted.clear();
    await outlastsRestart("the tab", seesCounting);
    await panel.stop();

    harness.step("nothing is left on the air, nor in a viewer's page that was never reloaded");
    await harness.untilSeatIsFree();
    await chromium.getByText("No active presentations").waitFor();
    const noMore = `no more is open than ${JSON.stringify(before)}`;
    await until(noMore, () => holdsNoMore(chromium, before));
    await pause(1_000);
    assert.ok(await holdsNoMore(chromium, before), `${noMore}, also a second later`);
    for (const viewer of Object.values(viewers)) {
      assert.ok(await viewer.evaluate(() => "wasNotReloaded" in window, undefined));
    }
  },
  { limitMs: 600_000 },
);

/**
 * Runs in the presenter's page: the gateway, and with it every viewer, reads the profile that a browser with a
 * hardware encoder offers first. Chromium on Linux has none, and sends baseline all the same.
 */
function labelAsHighProfile(): void {
  const [own, high] = ["42001f", "640034"];
  const { prototype } = RTCPeerConnection;
  const setRemoteDescription: (description: RTCSessionDescriptionInit) => Promise<void> =
    prototype.setRemoteDescription;
  const local = Object.getOwnPropertyDescriptor(prototype, "localDescription");
  Object.defineProperty(prototype, "localDescription", {
    get(this: RTCPeerConnection) {
      const { type, sdp }: RTCSessionDescriptionInit = local?.get?.call(this) ?? {};
      return type && { type, sdp: sdp?.replaceAll(own, high) };
    },
  });
  prototype.setRemoteDescription = function ({ type, sdp }: RTCSessionDescriptionInit) {
    return setRemoteDescription.call(this, { type, sdp: sdp?.replaceAll(high, own) });
  };
}

/** Some workers stay for the page's life: those of the 3D scene's decoder. */
async function holdsNoMore(page: Page, before: OpenResources): Promise<boolean> {
  const { workers: _workers, ...rest } = await resourcesOf(page);
  const { workers, ...earlier } = before;
  const lasting = page.workers().filter((worker) => !worker.url().startsWith("blob:"));
  return isDeepStrictEqual(rest, earlier) && lasting.length <= workers;
}
