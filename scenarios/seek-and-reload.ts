import { utimes } from "node:fs/promises";
import { basename, join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { statFile } from "./support/pickedFile";
import { expectRestingFrame, readStage } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { openUploadsPage, showWithPlainHls, UPLOADER } from "./support/uploadsPage";

const FPS = 25;
/** 30 segments. */
const SECONDS = 60;

export default scenario("seek-and-reload", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const [film, short, desktop, viewer] = await Promise.all([
    writeTestFilm(join(folder, "film.mp4"), { seconds: SECONDS }),
    writeTestFilm(join(folder, "short.mp4"), { seconds: 8 }),
    harness.desktop(),
    harness.person().then((person) => person.newPage()),
  ]);
  const page = await desktop.page();
  const uploads = await openUploadsPage(harness, { page });
  const hold = (indices: string) =>
    control.failBucket({ key: `segment_(${indices})\\.`, action: "hold", times: "always" });
  const resumeRecord = () => page.evaluate(() => sessionStorage.getItem("publisher-buffered-upload"));
  /** Adds the film and seeks to 80 %, whose four segments are confirmed next. */
  async function addAndSeek(): Promise<{ path: string; id: string; soughtFrame: number }> {
    const [path] = await uploads.add(film);
    const id = await uploads.untilPlayable(path);
    await until("the preview stands at the start", async () => (await readStage(page))?.frame === 0);
    const sought = await uploads.seekPreview(48.5);
    await until("the place is uploaded", async () => (await uploads.confirmed(id)).length === 7);
    await until("the next segment is held back", async () => (await uploads.sentSegments(id)).includes(27));
    return { path, id, soughtFrame: Math.floor(sought * FPS + 0.01) };
  }

  harness.step("a seek to 80 % sends its four segments next, and the preview shows it");
  await hold("3|27");
  const { id, soughtFrame } = await addAndSeek();
  assert.deepEqual(await uploads.confirmed(id), [0, 1, 2, 23, 24, 25, 26]);
  // The fourth segment may not have been sent before the seek.
  const sentLater = (await uploads.sentSegments(id)).filter((index) => index > 3);
  assert.deepEqual([...new Set(sentLater)].slice(0, 4), [23, 24, 25, 26]);
  await expectRestingFrame({ page }, soughtFrame);

  harness.step("a plain hls.js page shows that place while gaps remain");
  await signIn(harness, viewer.context(), UPLOADER);
  await viewer.goto(`/api/v1/dam/preview-url?damType=local&assetId=${id}`);
  await showWithPlainHls(viewer, await uploads.masterUrl(id), 48.5);
  await expectRestingFrame({ viewer }, Math.floor(48.5 * FPS));

  harness.step("the film completes, and the next file follows");
  const [behind] = await uploads.add(short);
  await control.stopFailingBucket();
  await uploads.expectWholeFilm(id, SECONDS * FPS);
  await uploads.expectWholeFilm(await uploads.untilPlayable(behind), 8 * FPS);

  /** Presents the film, and reloads the console while the rest is held back. */
  async function reloadWhilePresenting(prepare?: (path: string) => Promise<void>) {
    // Without the selection of before, the console takes the next file by itself.
    await page.reload();
    await hold("3|27");
    const presented = await addAndSeek();
    await uploads.button("Toggle loop").click();
    await uploads.start();
    const [seat] = await control.listSeats();
    await until(
      "the room loops, like the preview",
      async () => (await control.listPlaybackRecords(seat?.roomId ?? "")).at(-1)?.loop,
    );
    assert.ok(await resumeRecord());
    await prepare?.(presented.path);
    const { length: sentBefore } = await uploads.sentSegments(presented.id);
    await page.reload();
    return { ...presented, sentBefore };
  }

  harness.step("after a reload the upload goes on where it was, and sends nothing confirmed again");
  const resumed = await reloadWhilePresenting();
  await control.stopFailingBucket();
  await uploads.expectWholeFilm(resumed.id, SECONDS * FPS);
  const gaps = Array.from({ length: 20 }, (_, offset) => 3 + offset);
  assert.deepEqual((await uploads.sentSegments(resumed.id)).slice(resumed.sentBefore), [27, 28, 29, ...gaps]);
  await until("nothing is left to resume", async () => (await resumeRecord()) === null);
  await uploads.stop();

  harness.step("the desktop app may look at the film's file, for a newer export, until the film is removed");
  assert.ok(await statFile(page, resumed.path));
  await uploads.button(`Remove ${basename(resumed.path)}`).click();
  await until("the grant is revoked", async () => (await statFile(page, resumed.path)) === null);

  harness.step("a file that was changed meanwhile is not resumed, and its presentation ends");
  await reloadWhilePresenting((path) => utimes(path, new Date(), new Date()));
  await harness.untilSeatIsFree();
  await uploads.button("Start presenting").waitFor();
});
