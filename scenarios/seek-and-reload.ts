import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { statFile } from "./support/pickedFile";
import { expectRestingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { openUploadsPage, showWithPlainHls, UPLOADER } from "./support/uploadsPage";

const FPS = 25;
/** 30 segments. */
const SECONDS = 60;

export default scenario("seek-and-reload", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const [film, behind, desktop, viewer] = await Promise.all([
    writeTestFilm(join(folder, "film.mp4"), { seconds: SECONDS }),
    writeTestFilm(join(folder, "behind.mp4"), { seconds: 8 }),
    harness.desktop(),
    harness.person().then((person) => person.newPage()),
  ]);
  const page = await desktop.page();
  harness.watch(page);
  const uploads = await openUploadsPage(harness, { page });
  const hold = (indices: string) =>
    control.failBucket({ key: `segment_(${indices})\\.`, action: "hold", times: "always" });
  const untilSent = (id: string, index: number) =>
    until(`segment ${index} is on its way`, async () => (await uploads.sentSegments(id)).includes(index));
  const resumeRecord = () => page.evaluate(() => sessionStorage.getItem("publisher-buffered-upload"));

  harness.step("a seek to 80 % sends its four segments next");
  await hold("3|27|9|18");
  const [id, behindId] = await uploads.add(film, behind);
  await untilSent(id, 3);
  assert.equal(await uploads.seek(48.5), 48.5);
  assert.deepEqual(await uploads.confirmed(id), [0, 1, 2, 23, 24, 25, 26]);
  assert.deepEqual([...new Set(await uploads.sentSegments(id))].slice(4, 8), [23, 24, 25, 26]);

  harness.step("a plain hls.js page shows that place while gaps remain");
  await signIn(harness, viewer.context(), UPLOADER);
  await viewer.goto(`/api/v1/dam/preview-url?damType=local&assetId=${id}`);
  await showWithPlainHls(viewer, await uploads.masterUrl(id), 48.5);
  await expectRestingFrame({ viewer }, Math.floor(48.5 * FPS));

  harness.step("of two quick seeks the last wins; the page's own player reads the session");
  const first = uploads.seek(20.5);
  await untilSent(id, 9);
  assert.deepEqual(await Promise.all([first, uploads.seek(30.5)]), ["SeekSupersededError", 30.5]);
  assert.deepEqual(await uploads.confirmed(id), [0, 1, 2, 14, 15, 16, 17, 23, 24, 25, 26]);
  await showWithPlainHls(page, "/local.m3u8", 2.5, { useLocalLoader: true });
  await expectRestingFrame({ page }, Math.floor(2.5 * FPS));

  harness.step("the film completes, the session keeps no blob, and the next file follows");
  await control.stopFailingBucket();
  await uploads.expectWholeFilm(id, SECONDS * FPS);
  await uploads.expectWholeFilm(behindId, 8 * FPS);
  assert.equal(await page.evaluate(() => window.uploads.sessionBlobs()), 0);

  /** Presents the film, seeks ahead, and reloads the page while the rest is held back. */
  async function reloadWhilePresenting(): Promise<string> {
    await hold("3|27");
    const [presentedId] = await uploads.add(film);
    await uploads.untilStatus(presentedId, "processing");
    await page.evaluate((assetId) => window.uploads.present(assetId), presentedId);
    await uploads.seek(48.5);
    await uploads.reload();
    await control.stopFailingBucket();
    return presentedId;
  }
  const resume = (assetId: string) => page.evaluate((one) => window.uploads.resume(one), assetId);

  harness.step("after a reload the upload goes on where it was, and sends nothing confirmed again");
  const resumedId = await reloadWhilePresenting();
  const sentBefore = (await uploads.sentSegments(resumedId)).length;
  assert.ok(await statFile(page, film));
  assert.equal(await resume(resumedId), true);
  await uploads.expectWholeFilm(resumedId, SECONDS * FPS);
  const gaps = Array.from({ length: 20 }, (_, offset) => 3 + offset);
  assert.deepEqual((await uploads.sentSegments(resumedId)).slice(sentBefore), [27, 28, 29, ...gaps]);
  assert.equal(await resumeRecord(), null);
  await until("the grant is revoked", async () => (await statFile(page, film)) === null);

  harness.step("a file that was changed meanwhile is not resumed");
  const changedId = await reloadWhilePresenting();
  await utimes(film, new Date(), new Date());
  assert.ok(await resumeRecord());
  assert.equal(await resume(changedId), false);
});
