import type { Page } from "playwright-core";
import { assert } from "./support/expect";
import { playbackBar } from "./support/playbackBar";
import { frameOnScreen, untilProtectedFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openUploaderMeeting } from "./support/uploaderMeeting";
import { UPLOADER } from "./support/uploadsPage";

/** A player that is built anew has its picture back after this time, or has lost it for longer. */
const WATCHED_MS = 5_000;
const FPS = 25;
const SOUGHT_SECONDS = 4;
const UPLOAD_PATIENCE_MS = 90_000;

/** What goes wrong while a file is presented that is still being uploaded. */
export default scenario("file-accidents", async (harness) => {
  const { control } = harness;
  const { film, viewer, page, console } = await openUploaderMeeting(harness, 24);
  const { button } = console;

  harness.step("the upload's API fails for two runs: a reload right after it costs nothing");
  await control.failBucket({ key: "segment_([3-9]|\\d\\d)\\.", action: "hold", times: "always" });
  const [path] = await console.add(film);
  const id = await console.untilPlayable(path);
  await console.fileRow(path).click();
  await console.start();
  const seat = (await control.listSeats())[0];
  let stoppedRuns = 0;
  const twoHaveStopped = page.waitForEvent("console", {
    predicate: (message) => message.text().includes("Progressive HLS error") && ++stoppedRuns === 2,
    timeout: UPLOAD_PATIENCE_MS,
  });
  await control.fail({ path: "/api/v1/dam/hls/*", status: 503, times: 10_000 });
  await control.stopFailingBucket();
  await twoHaveStopped;
  await control.stopFailing();
  await page.reload();
  await console.untilCompleted(id);
  await button("Stop presenting").waitFor();
  assert.equal((await control.listSeats())[0]?.roomId, seat?.roomId);
  await console.stop();

  harness.step("file-based DRM is enforced after the presenter chose hardware: the viewers see it");
  const setDefaults = async (data: object) => {
    const answer = await viewer.request.put("/api/v1/workspaces/northlight/feature-defaults", { data });
    assert.ok(answer.ok(), `the defaults were refused: ${answer.status()}`);
  };
  await setDefaults({ fileBufferDefault: "no_cache" });
  await console.chooseWorkspace("Northlight Films");
  await console.switchDrm(true);
  await button("DRM protection type").click();
  await page.getByRole("menuitemradio", { name: "Hardware-based protection" }).click();
  await setDefaults({ drmDefault: "always" });
  await page.getByText("DRM protection is required").waitFor();
  await control.failBucket({ key: "stream([6-9]|\\d\\d)\\.", action: "hold", times: "always" });
  const [sealed] = await console.add(film);
  await console.fileRow(sealed).filter({ hasText: /Ready/ }).click({ timeout: UPLOAD_PATIENCE_MS });
  await console.start();
  // The first frame would read like a black screen.
  await playbackBar(viewer).seek(SOUGHT_SECONDS);
  const frame = SOUGHT_SECONDS * FPS;
  await untilProtectedFrame({ viewer }, frame);

  harness.step("its buffering completes while the room is paused: the picture stands");
  await control.stopFailingBucket();
  const isReady = async () => (await control.listChannels(UPLOADER))[0]?.status === "ready";
  const before = await framesUntil(viewer, isReady);
  const endMs = Date.now() + WATCHED_MS;
  const after = await framesUntil(viewer, () => Date.now() > endMs);
  assert.deepEqual(new Set([...before, ...after]), new Set([frame]));
});

/** Returns the frames that stood on the screen, each once. */
async function framesUntil(viewer: Page, isOver: () => boolean | Promise<boolean>): Promise<number[]> {
  const frames = new Set<number>();
  while (!(await isOver())) frames.add(await frameOnScreen(viewer));
  return [...frames];
}
