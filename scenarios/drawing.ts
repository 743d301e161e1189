import type { Page } from "playwright-core";
import { LIVE_PRESENTERS } from "../local/service/presenters/livePresenters";
import { FILE_PRESENTER } from "../local/service/presenters/presenters";
import { assert, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { nextFrames } from "./support/nextFrames";
import { scenario } from "./support/scenario";
import { chooseTile, drawLine, isMagenta, pickUpPen, pictureBox, shootStage } from "./support/stagePixels";

const MEETING = "notes";
const VIEWER = "mara@example.com";
const WIDE = { width: 1000, height: 480 };
const TALL = { width: 760, height: 900 };
/** The line and the text lie at heights of their own, clear of the strip and the toolbar. */
const LINE_HEIGHTS: [number, number] = [0.3, 0.55];
const TEXT_HEIGHTS: [number, number] = [0.58, 0.7];
const TOLERANCE = 0.01;

export default scenario("drawing", async (harness) => {
  const { control } = harness;
  const drawer = await openMeeting(harness, "noel@example.com", MEETING, { viewport: WIDE });
  const viewer = await openMeeting(harness, VIEWER, MEETING, { viewport: TALL, clockOffsetMs: 60_000 });
  // In windows this small, toasts lie over the spots that are drawn on and read.
  for (const page of [drawer, viewer]) await page.addStyleTag({ content: ".toast-host { display: none }" });
  await control.setPermissions(MEETING, VIEWER, { canPinStream: true });
  const liveRoom = await control.presentLive(MEETING, "green");
  const fileRoom = await control.presentSample(MEETING, "23.976");
  await Promise.all([drawer, viewer].map((page) => overlayOf(page).waitFor()));

  const line = () => drawLine(drawer, [0.2, 0.35], [0.7, 0.5]);
  const expectLine = () =>
    expectBounds(viewer, LINE_HEIGHTS, { left: 0.2, top: 0.35, right: 0.7, bottom: 0.5 });
  const drawBoth = async () => {
    await pickUpPen(drawer);
    await harness.screenshot(drawer, "tools");
    await drawer.getByRole("menuitemradio", { name: "Text" }).click();
    await drawer.mouse.click(...pictureBox(drawer).pixelOf([0.3, 0.6]));
    await drawer.getByLabel("Annotation text").fill("Keep this");
    await drawer.keyboard.press("Enter");
    await expectBounds(viewer, TEXT_HEIGHTS, { left: 0.3, top: 0.6 });
    await drawer.getByRole("button", { name: "Stop drawing" }).hover();
    await drawer.getByRole("menuitemradio", { name: "Pen" }).click();
    await line();
    await expectLine();
  };

  harness.step("a text and a line on a live picture reach a tall window whose clock is a minute ahead");
  await drawBoth();
  await harness.screenshot(viewer, "live");

  harness.step("the marks keep their spot when the window is resized, and go when their time is over");
  await line();
  await viewer.setViewportSize({ width: 900, height: 420 });
  await expectLine();
  await viewer.setViewportSize(TALL);
  await until("the marks are gone", async () => !(await marksOf(viewer, [0.3, 0.7])), { everyMs: 1000 });

  harness.step("a mark without points leaves the others standing");
  await line();
  const broken = { streamId: liveRoom, stroke: { id: "broken", ttl: 0, createdAt: 0 } };
  await control.sendEvent(VIEWER, "draw-stroke", broken);
  await expectLine();

  harness.step("a viewer of another presentation sees no marks");
  await chooseTile(viewer, FILE_PRESENTER.name);
  await viewer.getByRole("slider").first().waitFor({ state: "attached" });
  await overlayOf(viewer).waitFor();
  await control.forget();
  await line();
  await until("the service relays it", async () => (await control.listEvents("draw-stroke")).length > 1);
  // The viewer's page hears of the line first, so once this mark shows, a wrong one would show, too.
  const own = {
    id: "own",
    color: "#ff00ff",
    ttl: 0,
    createdAt: 0,
    points: [0.2, 0.7].map((x) => ({ x, y: 0.65 })),
  };
  await control.sendEvent(VIEWER, "draw-stroke", { streamId: fileRoom, stroke: own });
  await expectBounds(viewer, TEXT_HEIGHTS, { left: 0.2, right: 0.7 });
  assert.equal(await marksOf(viewer, LINE_HEIGHTS), undefined);
  await control.sendEvent(VIEWER, "clear-all", { streamId: fileRoom });

  harness.step("who comes to the presentation later is handed the living marks");
  await line();
  await chooseTile(viewer, LIVE_PRESENTERS.green.name);
  await until(
    "the service hands them over",
    async () => (await control.listEvents("sync-strokes")).length > 0,
  );
  await expectLine();

  harness.step("the same on a file");
  await drawer.getByRole("button", { name: "Stop drawing" }).click();
  await control.stopLive("green");
  for (const page of [drawer, viewer]) {
    await page.locator("video[src]").waitFor();
    await overlayOf(page).waitFor();
  }
  await drawBoth();
  await harness.screenshot(viewer, "file");

  harness.step("drawing ends with the permission, and takes the line in progress along");
  await control.setPermissions(MEETING, VIEWER, { canDraw: true });
  await pickUpPen(viewer);
  const { pixelOf } = pictureBox(viewer);
  await viewer.mouse.move(...pixelOf([0.2, 0.1]));
  await viewer.mouse.down();
  await viewer.mouse.move(...pixelOf([0.7, 0.2]), { steps: 3 });
  await until("the line shows", () => marksOf(viewer, [0.05, 0.25]));
  await control.setPermissions(MEETING, VIEWER, { canDraw: false });
  await viewer.getByRole("button", { name: "Stop drawing" }).waitFor({ state: "detached" });
  await nextFrames(viewer);
  assert.equal(await marksOf(viewer, [0.05, 0.25]), undefined);
  await viewer.mouse.up();
  assert.equal(await overlayOf(viewer).evaluate((canvas) => getComputedStyle(canvas).pointerEvents), "none");
});

const overlayOf = (page: Page) => page.getByTestId("drawing-overlay");

const marksOf = async (page: Page, heights: [number, number]) =>
  (await shootStage(page)).boundsOf(isMagenta, heights);

const expectBounds = (page: Page, heights: [number, number], expected: Record<string, number>) =>
  until(`a mark lies at ${JSON.stringify(expected)}`, async () => {
    const found: Record<string, number | undefined> = { ...(await marksOf(page, heights)) };
    return Object.entries(expected).every(
      ([edge, place]) => Math.abs((found[edge] ?? Number.NaN) - place) <= TOLERANCE,
    );
  });
