import type { BrowserContextOptions, Page } from "playwright-core";
import { CARRIER, MARK_GRID, markOf } from "../local/service/meeting/forensicWatermark";
import type { ForensicWatermark } from "../web/api/meetingApi";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openRemotePresenter } from "./support/remotePresenter";
import { scenario } from "./support/scenario";
import { isMarked } from "./support/shownFrames";
import { signIn } from "./support/signIn";

const MEETING = "dailies";
const FIREFOX = "Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0";

export default scenario("forensic", async (harness) => {
  await harness.control.setForensicWatermarkLife(4000);
  // The hardest switch: the room keeps its number and its viewers when the protection changes.
  await harness.control.reuseRooms(true);
  const presenter = await openRemotePresenter(harness, "iris@example.com", MEETING);
  const noel = await openViewer(harness, "noel@example.com");
  const unable = await openViewer(harness, "iris@example.com", { userAgent: FIREFOX });
  const unlucky = await openViewer(harness, "mara@example.com");
  await unlucky.page.route("**/watermarks", (route) => route.fulfill({ status: 503 }));

  harness.step("a presentation without marks");
  await presenter.start();
  await until("a picture", async () => (await noel.frames())[0]?.length);
  assert.equal(await opensContextMenu(noel.page), false, "the browser offers to save the picture");

  harness.step("the same person presents with marks: each frame carries the viewer's, the first one too");
  const { roomId } = await presenter.start({ forensicWatermarkEnabled: true });
  await until("a marked picture", async () => ((await noel.frames())[1]?.length ?? 0) > 20);
  assert.ok(await isMarked(noel.page, { own: "Noel", other: "Iris" }), "Noel's name stands in the picture");
  await harness.screenshot(noel.page, "marked");

  harness.step("a browser that can't mark says so");
  await unable.page.getByText("a watermark that your browser does not support").waitFor();
  await harness.screenshot(unable.page, "not-supported");

  harness.step("the mark's time ends: the next one takes its place in the running video");
  await until("two marks", async () => new Set((await noel.frames())[1]).size > 1);
  const [bare, ...marked] = await noel.frames();
  assert.deepEqual(
    new Set(bare),
    new Set(["-".repeat(PLAIN_ROWS.length * COLUMNS)]),
    "a bare picture is told apart",
  );
  const foreign = () =>
    marked.flatMap((frames) => [...frames.entries()].filter(([, frame]) => !noel.marks.has(frame)));
  // The page can have used a mark before its response is read here.
  for (let tries = 0; foreign().length > 0 && tries < 50; tries++) await pause(100);
  assert.deepEqual(foreign(), [], "each frame carries a mark of this viewer");

  harness.step("somebody removes the visible text: it comes back");
  const text = "Property of Northlight";
  const place = { positionX: 0.5, positionY: 0.85, size: "medium" };
  await noel.page.locator("video").evaluate((video: HTMLVideoElement) => {
    video.controls = true;
    return video.requestFullscreen();
  });
  await harness.control.sendEvent("noel@example.com", "watermark-updated", { roomId, text, ...place });
  const visible = noel.page.getByText(text);
  await visible.waitFor();
  await noel.page.waitForFunction(() => !document.fullscreenElement);
  const isKeptInPage = await noel.page.locator("video").evaluate(async (video: HTMLVideoElement) => {
    const cast = await video.remote.prompt().then(
      () => "cast",
      (error: DOMException) => error.name,
    );
    return cast === "InvalidStateError" && video.disablePictureInPicture && !video.controls;
  });
  assert.ok(isKeptInPage, "the browser shows the picture beside the page, without the text");
  await noel.page.locator("video").evaluate(async (video: HTMLVideoElement) => {
    // As Safari does, whatever the element says.
    video.disablePictureInPicture = false;
    await video.requestPictureInPicture();
  });
  await noel.page.waitForFunction(() => !document.pictureInPictureElement);
  await noel.page.locator("video").evaluate((video: HTMLVideoElement) => video.requestFullscreen());
  await noel.page.waitForFunction(() => !document.fullscreenElement);
  await noel.page.locator("[data-wm]").evaluate((mark: HTMLElement) => mark.remove());
  await visible.waitFor();
  await noel.page
    .locator("[data-wm]")
    .evaluate((mark: HTMLElement) => mark.style.setProperty("opacity", "0"));
  await until("the text shows again", () =>
    noel.page.locator("[data-wm]").evaluate((mark: HTMLElement) => mark.style.opacity !== "0"),
  );
  await harness.screenshot(noel.page, "visible-text");

  harness.step("the marks can't be had: nothing is shown");
  await unlucky.page.getByText("Unable to load the required watermark").waitFor();
  for (const { frames } of [unable, unlucky]) assert.equal((await frames()).slice(1).flat().length, 0);

  harness.step("a new build has taken the marking worker away: the page offers to reload");
  await harness.control.publishBuild("next-build");
  await unlucky.page.unroute("**/watermarks");
  await unlucky.page.route("**/insertableStream.worker*", (route) => route.fulfill({ status: 404 }));
  await unlucky.page.reload();
  await unlucky.page.getByText("A new version of Tessavon is available").waitFor();
  await unlucky.page.getByText("Unable to load the required watermark").waitFor();
});

/** Whether a right-click in the middle of the picture does. */
async function opensContextMenu(page: Page): Promise<boolean | undefined> {
  await page.evaluate(() =>
    window.addEventListener("contextmenu", (event) =>
      Object.assign(window, { opensMenu: !event.defaultPrevented }),
    ),
  );
  await page.mouse.click(640, 360, { button: "right" });
  return page.evaluate(() => (window as { opensMenu?: boolean }).opensMenu);
}

/** Rows of the mark where the test pattern is plain, and no name stands when a busy machine sends it small. */
const PLAIN_ROWS = [6, 8];
const COLUMNS = MARK_GRID.columns;

/** In the page: notes for each video element what every frame that it presents has in the mark's cells. */
function recordFrames({
  rows,
  grid,
  carrier,
}: {
  rows: number[];
  grid: typeof MARK_GRID;
  carrier: typeof CARRIER;
}): void {
  const elements = new Map<EventTarget, string[]>();
  Object.assign(window, { readFrames: () => [...elements.values()] });
  const { columns, cellChips: cell } = grid;
  const width = columns * cell;
  const height = grid.rows * cell;
  const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  document.addEventListener(
    "loadstart",
    ({ target: video }) => {
      if (!(video instanceof HTMLVideoElement) || elements.has(video) || !context) return;
      const frames: string[] = [];
      elements.set(video, frames);
      const look = () => {
        video.requestVideoFrameCallback(look);
        context.clearRect(0, 0, width, height);
        context.drawImage(video, 0, 0, width, height);
        const { data } = context.getImageData(0, 0, width, height);
        // A video that is being replaced draws nothing, and what another element drew would be read.
        if (data[3] === 0) return;
        let bits = "";
        for (const row of rows) {
          for (let column = 0; column < columns; column++) {
            let sum = 0;
            for (let chip = 0; chip < cell * cell; chip++) {
              const at = (row * cell + Math.floor(chip / cell)) * width + column * cell + (chip % cell);
              sum += (carrier[at] ? 1 : -1) * (data[at * 4 + 1] ?? 0);
            }
            // About 2 or -2 under a mark, and about 0 without one.
            const difference = (2 * sum) / (cell * cell);
            bits += Math.abs(difference) < 0.5 ? "-" : Number(difference > 0);
          }
        }
        frames.push(bits);
      };
      video.requestVideoFrameCallback(look);
    },
    true,
  );
}

async function openViewer(harness: Harness, email: string, options?: BrowserContextOptions) {
  const person = await harness.person(options);
  await person.addInitScript(recordFrames, { rows: PLAIN_ROWS, grid: MARK_GRID, carrier: CARRIER });
  await signIn(harness, person, email);
  const page = await person.newPage();
  const marks = new Set<string>();
  page.on("response", async (response) => {
    if (!response.url().endsWith("/watermarks") || !response.ok()) return;
    // A mark can still be on its way when the browser closes.
    const body = await response.json().catch(() => undefined);
    if (!body) return;
    const { watermarks } = body as { watermarks: ForensicWatermark[] };
    const mark = markOf(watermarks[0]?.timelineHash ?? "");
    const plain = PLAIN_ROWS.flatMap((row) => mark.slice(row * COLUMNS, (row + 1) * COLUMNS));
    marks.add(plain.map(Number).join(""));
  });
  await page.goto(`/web/meeting/${MEETING}`);
  await page.getByRole("button", { name: "Account" }).waitFor();
  const frames = () => page.evaluate(() => (window as unknown as { readFrames(): string[][] }).readFrames());
  return { page, marks, frames };
}
