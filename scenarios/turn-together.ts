/*
 * Presents a model of a cube and checks who sees which view of it: all alike while the view is
 * shared, each their own when somebody leaves it or the presenter switches it off. The faces that
 * a page shows tell how far the cube was turned, and its size tells the zoom. Each step starts
 * from the view that the one before has left, so steps cannot be moved or dropped without
 * following the faces through. The last one uses a separate guest with an emulated headset.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { Page } from "playwright-core";
import { FRAMED_VIEW, readCube, untilCube } from "./support/cubeFaces";
import { assert, pause, until } from "./support/expect";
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

const PRESENTER = "iris@example.com";
const ADMIN = "noel@example.com";
const VIEWER = "mara@example.com";
const MEETING = "models";
/** After a quarter turn to the right, and after another. */
const QUARTER = "front left top";
const HALF = "back left top";

/** Drags the cube as far as it takes to turn it by a quarter, starting left of the controls. */
async function turnQuarter(page: Page, beforeRelease?: () => Promise<void>): Promise<void> {
  const box = await page.getByTestId("miris-scene-viewer").boundingBox();
  assert.ok(box);
  const [x, y] = [box.x + box.width * 0.42, box.y + box.height / 2];
  // A whole turn is as long as the picture is high, and 600 px at least.
  const quarter = Math.max(box.height, 600) / 4;
  // A picture 450 high counts as 600, so a quarter turn takes 150 px; one 800 high takes 200 px.
  // The way is made in two moves, so the drag has a stage in between.
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + quarter / 2, y);
  await page.mouse.move(x + quarter, y);
  // The button is still down here, so a caller can check what others see during the drag and not
  // only after it.
  await beforeRelease?.();
  await page.mouse.up();
}

export default scenario(
  "turn-together",
  async (harness) => {
    const { control } = harness;
    const [desktop, admin] = await Promise.all([
      harness.desktop({ headless: true }),
      openMeeting(harness, ADMIN, MEETING, SMALL),
    ]);
    const viewer = await openMeeting(harness, VIEWER, MEETING, SMALL);
    // The others are in the meeting already, so the presenter is not the first to join and is
    // given the right to present.
    await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
    await attendMeeting(harness, PRESENTER, MEETING);
    await control.connectSceneAccount(PRESENTER);
    const page = await desktop.page();
    const { button, start, hears } = await openConsole(harness, page, PRESENTER);
    await button(/^App integrations/).click();
    await button(/^Miris/).click();
    await page.getByTestId("miris-asset-list").getByRole("button", { name: "Colour cube" }).click();
    await button("Continue").click();
    await start();
    const all = { presenter: page, admin, viewer };
    // Waits for one person after another and passes the name on, so that a failure can tell who
    // saw something else. A smaller group can be given when views are meant to differ.
    const allShow = async (faces: string, people: Partial<typeof all> = all) => {
      for (const [who, one] of Object.entries(people)) await untilCube(one, faces, who);
    };
    // The click is handed over as a function, because clickOverlayControl supplies the options it
    // is made with.
    const onStage = (one: Page, name: string) =>
      clickOverlayControl(one, (options) => one.getByRole("button", { name }).click(options));
    const tick = (one: Page) =>
      clickOverlayControl(one, (options) => one.getByLabel("Sync perspective mode").click(options));
    const sizeOf = async (one: Page) => (await readCube(one)).size;
    await allShow(FRAMED_VIEW);
    // The measure for later zooms: smaller after the wheel, and the same again after a reset and
    // after VR.
    const framedSize = await sizeOf(viewer);

    harness.step("the presenter turns and zooms, and everybody sees the same, a latecomer too");
    // The followers have to show the quarter turn before the presenter lets go.
    await turnQuarter(page, () => allShow(QUARTER, { admin, viewer }));
    await allShow(QUARTER);
    await page.getByTestId("miris-scene-viewer").hover({ position: { x: 60, y: 80 } });
    await page.mouse.wheel(0, 400);
    await until("the viewer sees it smaller", async () => (await sizeOf(viewer)) < framedSize * 0.8);
    const guest = await openMeetingAsGuest(harness, "Kim", MEETING, SMALL);
    await guest.keyboard.press("Escape");
    await untilCube(guest, QUARTER, "the guest");
    await until("the guest sees it as large as the viewer", async () => {
      // Compared as a ratio: 0.45 against 0.42 is 7 % off and passes, 0.48 is 14 % off and does
      // not.
      return Math.abs((await sizeOf(guest)) / (await sizeOf(viewer)) - 1) < 0.1;
    });
    await guest.setViewportSize({ width: 390, height: 700 });
    // The phone has another shape, so this compares the share of the width, which may differ by
    // less than three hundredths.
    await until("an upright phone shows as much of the scene's width", async () => {
      return Math.abs((await readCube(guest)).widthShare - (await readCube(viewer)).widthShare) < 0.03;
    });
    await guest.context().close();

    harness.step("a viewer's drag moves nothing");
    await turnQuarter(viewer);
    // The expected view is already there, so the check would pass at once. The pause gives a turn
    // that wrongly got through the time to arrive.
    await pause(1500);
    await allShow(QUARTER);

    harness.step("an administrator leaves the shared view, turns alone, and comes back to it");
    await tick(admin);
    // The admin starts from the shared quarter turn, so one more makes a half turn, while the
    // others have to stay at the quarter.
    await turnQuarter(admin);
    await untilCube(admin, HALF, "the admin");
    await allShow(QUARTER, { viewer, presenter: page });
    await tick(admin);
    await untilCube(admin, QUARTER, "the admin");

    harness.step(
      "a follower who pauses comes back to the latest view, also of an update that was rate-limited",
    );
    await onStage(viewer, "Pause preview");
    await viewer.getByText("Preview paused").waitFor();
    // Set before the turn, so that it meets the updates of this very turn. The viewer is paused
    // all the while and can learn of the result only on coming back.
    await control.setSceneFault(PRESENTER, { limitedUpdates: 3 });
    await turnQuarter(page);
    await allShow(HALF, { presenter: page, admin });
    await onStage(viewer, "Show preview");
    await untilCube(viewer, HALF, "the viewer");

    harness.step("Reset brings everybody back to the framed view");
    // The admin resets, not the presenter, so this also shows that a follower in the shared view
    // can change it for everybody. The size is checked too, because the first step has zoomed out.
    await onStage(admin, "Reset perspective");
    await allShow(FRAMED_VIEW);
    await until("the viewer sees it as large as at first", async () => {
      return Math.abs((await sizeOf(viewer)) / framedSize - 1) < 0.05;
    });

    harness.step("from inside, the scene can be turned too; the buttons lead out again");
    await page.getByTestId("miris-scene-viewer").hover({ position: { x: 60, y: 80 } });
    for (let notch = 0; notch < 10; notch++) await page.mouse.wheel(0, -1000);
    await until("the viewer stands in the cube", async () => (await sizeOf(viewer)) > 0.9);
    await harness.screenshot(viewer, "inside");
    // Which wall is in front is not fixed, so it is only remembered and has to differ after the
    // turn.
    const { faces: wall } = await readCube(viewer);
    await turnQuarter(page);
    await until("the viewer sees another wall", async () => (await readCube(viewer)).faces !== wall);
    await button("Zoom out").click();
    await button("Reset 3D view").click();
    await allShow(FRAMED_VIEW);

    harness.step("a refused switch flips back; without the mode everybody has a view of their own");
    const box = page.getByLabel("Sync perspective mode");
    // One refusal is set up: the first click is turned down and the box comes back ticked, and the
    // second click switches the mode off.
    await control.setSceneFault(PRESENTER, { refusedSwitches: 1 });
    await page.getByTestId("miris-scene-viewer").hover({ position: { x: 60, y: 60 } });
    await box.click();
    await hears("The scene service is busy.");
    await until("the box is ticked again", () => box.isChecked());
    await box.click();
    // Off the preview, whose controls would hide the cube.
    await page.mouse.move(5, 400);
    // These two waits show that both pages know of the change. A drag by the viewer before that
    // would still count as a follower's and move nothing.
    await admin.getByLabel("Sync perspective mode").waitFor({ state: "detached" });
    await viewer.getByRole("button", { name: "Reset perspective" }).waitFor();
    await turnQuarter(viewer);
    await untilCube(viewer, QUARTER, "the viewer");
    await allShow(FRAMED_VIEW, { presenter: page, admin });
    await page.getByText("Viewers don't follow you").waitFor();
    await harness.screenshot(page, "not-shared");

    harness.step("a view that the presenter has found alone is everybody's once the box is ticked");
    // Two quarters from the framed view make a half turn. The viewer still stands at a quarter of
    // their own, so ticking the box has to replace that view as well.
    await turnQuarter(page);
    await turnQuarter(page);
    await box.click();
    await page.mouse.move(5, 400);
    await allShow(HALF);
    await button("Reset 3D view").click();
    await allShow(FRAMED_VIEW);
    for (const one of [admin, viewer]) await one.context().close();

    harness.step("VR is entered and left, and the model is back where it was");
    const headset = await harness.person(SMALL);
    // The emulator's file is read as text and put before the page's own scripts, so the page finds
    // a headset when it looks for one. That is why the page is opened only afterwards.
    const emulator = createRequire(import.meta.url).resolve("iwer/build/iwer.min.js");
    await headset.addInitScript(`${await readFile(emulator, "utf8")};
      new IWER.XRDevice(IWER.metaQuest3).installRuntime({ forceInstall: true });`);
    const vr = await headset.newPage();
    await joinMeetingAsGuest(vr, "Vera", MEETING);
    await vr.keyboard.press("Escape");
    await untilCube(vr, FRAMED_VIEW, "the guest with a headset");
    // The wait begins before the click, because a message that comes right after it would
    // otherwise be missed.
    const placed = vr.waitForEvent("console", (message) => message.text().includes("[miris] VR placement"));
    await vr.getByRole("button", { name: "ENTER VR" }).click();
    await placed;
    // The emulator shows the headset's view over the whole page.
    await vr.getByRole("button", { name: "EXIT VR" }).dispatchEvent("click");
    // The button to enter is back once the session has ended; only then is the view on the page
    // worth reading.
    await vr.getByRole("button", { name: "ENTER VR" }).waitFor();
    await untilCube(vr, FRAMED_VIEW, "the guest, back from VR");
    await until("the guest sees it as large as before", async () => {
      return Math.abs((await sizeOf(vr)) / framedSize - 1) < 0.05;
    });
  },
  { limitMs: 600_000 },
);
