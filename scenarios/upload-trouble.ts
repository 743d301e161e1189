import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { PRORES, writeTestFilm } from "../local/media/testFilm";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { openUploadsPage, UPLOADER, type UploadsPage } from "./support/uploadsPage";

const FPS = 25;
const SECONDS = 12;
const LONG_SECONDS = 40;
/** An undisturbed upload of six segments makes about 30 requests, preflights aside. */
const MAX_REQUESTS = 100;
const HLS = "/api/v1/dam/hls/";

export default scenario("upload-trouble", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const broken = join(folder, "broken.mp4");
  const [film, long, prores, uploads] = await Promise.all([
    writeTestFilm(join(folder, "film.mp4"), { seconds: SECONDS }),
    writeTestFilm(join(folder, "long.mp4"), { seconds: LONG_SECONDS }),
    writeTestFilm(join(folder, "prores.mov"), { seconds: SECONDS, video: PRORES }),
    openUploadsPage(harness),
    writeFile(broken, "This is no video."),
  ]);
  const { page } = uploads;
  const holdFrom = (first: number) =>
    control.failBucket({ key: `segment_([${first}-9]|\\d\\d)\\.`, action: "hold", times: "always" });

  /** Adds a file and waits until it is playable, with the rest held back. */
  async function addAndHold(path: string): Promise<string> {
    await holdFrom(3);
    const [added] = await uploads.add(path);
    return uploads.untilPlayable(added);
  }
  async function expectHealed(id: string): Promise<void> {
    await control.stopFailingBucket();
    await uploads.expectWholeFilm(id, SECONDS * FPS);
    await expectNoFlood(harness, id);
  }

  harness.step("the bucket answers 403, 404 and 503, and cuts a connection; storage can't be checked");
  await control.failBucket({ key: "segment_0", action: 403 });
  await control.failBucket({ key: "segment_1", action: 404 });
  await control.failBucket({ key: "segment_2", action: 503, times: 2 });
  await control.failBucket({ key: "segment_3", action: "cut" });
  await control.makeStorageUnavailable(2);
  const refused = await uploads.untilPlayable((await uploads.add(film))[0]);
  await uploads.expectWholeFilm(refused, SECONDS * FPS);
  // A 404 is not retried: its segment follows in the completion pass. The browser itself may repeat a cut request.
  assert.match(`${await uploads.sentSegments(refused)}`, /^0,0,1,2,2,2,(3,){2}4,5,1$/);

  harness.step("the bucket doesn't answer once");
  await control.failBucket({ key: "segment_4", action: "hold" });
  const [bulky] = await uploads.add(await writeBulkyFilm(folder));
  const unanswered = await uploads.untilPlayable(bulky);
  await uploads.untilCompleted(unanswered);
  await expectHealed(unanswered);

  harness.step("the URLs have expired, and the init is lost");
  await control.setPresignedUrlLife(1_500);
  const expired = await addAndHold(film);
  await pause(1_500);
  await control.setPresignedUrlLife(600_000);
  await control.loseObject(UPLOADER, expired, "clear/init.mp4");
  await expectHealed(expired);
  assert.ok(
    (await control.listBucketRequests()).some(({ key, status }) => key.includes(expired) && status === 403),
  );

  harness.step("the service restarts");
  const restarted = await addAndHold(film);
  await harness.restartService();
  await expectHealed(restarted);
  assert.ok((await uploads.sentSegments(restarted)).every((index) => index >= 3));

  harness.step("the last completion fails three times: the restart only completes");
  const completing = await addAndHold(film);
  await control.fail({ path: `${HLS}complete`, status: 500, times: 3 });
  await expectHealed(completing);
  assert.deepEqual([...new Set(await uploads.sentSegments(completing))], [0, 1, 2, 3, 4, 5]);
  assert.equal(await requestCount(harness, "plan", completing), 2);

  harness.step("the uplink is down: the run ends without trying the segments behind, and the upload heals");
  const offline = await addAndHold(long);
  await control.setUplink("down");
  await control.stopFailingBucket();
  await until("the run has been restarted", async () => (await requestCount(harness, "plan", offline)) > 1);
  const tried = (await control.listBucketRequests()).filter(
    ({ key }) => key.includes(offline) && key.endsWith(".m4s"),
  );
  await control.setUplink("unlimited");
  assert.equal(new Set(tried.map(({ key }) => key)).size, 4);
  await uploads.expectWholeFilm(offline, LONG_SECONDS * FPS);

  harness.step("a locked plan and a file that is no video each fail once, and hold up nobody");
  const plan = { segmentDurations: [6, 6], firstStartTime: 0 };
  await control.fail({ path: `${HLS}plan`, status: 409, code: "plan_locked", extra: { plan } });
  const [locked, before, bad, after] = await uploads.add(film, film, broken, film);
  await uploads.untilFailed(locked, "plan_locked");
  await uploads.untilFailed(bad, "This file format isn't supported for buffering.");
  // The notice before it may still be fading out.
  await page.getByText("Can't upload this file").last().waitFor();
  await harness.screenshot(page, "failures");
  for (const path of [before, after]) await expectHealed(await uploads.untilPlayable(path));
  const plans = (await control.listRequests(`${HLS}plan`)).map(({ body }) => body as { fileName: string });
  assert.equal(plans.filter(({ fileName }) => fileName === basename(locked)).length, 1);

  harness.step("removing the running file stops its requests and workers");
  await holdFrom(3);
  const [removedPath] = await uploads.add(prores);
  const removed = await uploads.untilPlayable(removedPath);
  assert.ok(ffmpegWorkers(uploads) > 1);
  await uploads.button(`Remove ${basename(removedPath)}`).click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove", exact: true }).click();
  // The page keeps one for a minute, for the next file.
  await until("the file's workers have ended", () => ffmpegWorkers(uploads) <= 1);
  const sent = await uploads.sentSegments(removed);
  await control.stopFailingBucket();
  await pause(1_000);
  assert.deepEqual(await uploads.sentSegments(removed), sent);
  await until("the service has forgotten it", async () => !(await uploads.upload(removed)));

  harness.step(
    "with DRM: a refused key fails the file, and a playable one has its protected copies, also after an interruption",
  );
  await uploads.switchDrm(true);
  await control.delayEncryption(1_000);
  await control.fail({ path: `${HLS}drm-key`, status: 403 });
  const countSegments = async () =>
    (await control.listBucketRequests()).filter(({ key }) => key.includes("segment_")).length;
  const sentBefore = await countSegments();
  const [keyless] = await uploads.add(film);
  await uploads.untilFailed(keyless, "Couldn't enable DRM for this upload. Try again.");
  assert.equal(await countSegments(), sentBefore);
  await control.failBucket({ key: "segment_3\\.", action: "hold", times: "always" });
  await control.fail({ path: `${HLS}drm-encrypt`, status: 503, times: 9 });
  const [interrupted] = await uploads.add(long);
  const protectedId = await uploads.untilPlayable(interrupted);
  // This film has just used the one that the page keeps, so any other is left from the removed file.
  assert.ok(ffmpegWorkers(uploads) <= 1, "a worker of the removed file still runs");
  const [wanted] = await uploads.add(film);
  await uploads.fileRow(wanted).click();
  await uploads.untilPlayable(wanted);
  await control.stopFailing();
  await uploads.fileRow(interrupted).click();
  // Segment 3 is still held, so no completion has swept: only notifications can have caused these copies.
  await until(
    "what is playable is protected",
    async () => (await uploads.upload(protectedId))?.encrypted === "0-2",
  );
  await control.stopFailingBucket();
  await uploads.expectWholeFilm(protectedId, LONG_SECONDS * FPS, "enc");
  assert.ok(
    !(await control.listBucketRequests()).some(({ key }) => key.includes(`${protectedId}/hls/thumb`)),
  );
  // The page learns a little later than the service that the upload is whole, and asks before it cancels one.
  await until(
    "the page has finished its uploads",
    async () => (await page.getByText(/Buffering: |Waits at /).count()) === 0,
  );
  await uploads.switchDrm(false);

  harness.step("once nothing may be stored any more, no film that waits is sent");
  await holdFrom(3);
  const [begun] = await uploads.add(film, film);
  await uploads.untilPlayable(begun);
  await uploads.setBuffering("Buffer without caching");
  await page.getByText("This cancels 2 unfinished uploads.").waitFor();
  await uploads.button("Continue").click();
  await uploads.fileRow(begun).waitFor({ state: "detached" });
  await control.stopFailingBucket();
  const segments = await countSegments();
  await pause(2_000);
  assert.equal(await countSegments(), segments);
  await uploads.setBuffering("Buffer with S3");

  harness.step("a download cancels nothing; leaving the page cancels the upload");
  const left = await addAndHold(film);
  const initPath = await control.locateObject(UPLOADER, left, "clear/init.mp4");
  await control.forget();
  await page.route("**/attachment", (route) =>
    route.fulfill({ headers: { "content-disposition": "attachment" } }),
  );
  await Promise.all([
    page.waitForEvent("download"),
    page.evaluate(() => window.location.assign("/attachment")),
  ]);
  await pause(500);
  assert.deepEqual(await control.listRequests("/api/v1/dam/upload/cancel"), []);
  await page.unrouteAll();
  await page.goto("/version.json");
  await until(
    "the service has cleaned up",
    async () => !(await uploads.upload(left)) && !existsSync(initPath),
  );
  assert.ok((await uploads.upload(refused))?.isSealed, "a finished file stays");
});

/** Its segments are large enough to measure the bandwidth by, which shortens the timeout of a PUT to 8 s. */
const writeBulkyFilm = (folder: string) =>
  writeTestFilm(join(folder, "bulky.mp4"), { seconds: SECONDS, audio: "-c:a aac -ac 2", video: BULKY_H264 });
const BULKY_H264 =
  "-c:v libx264 -preset veryfast -g 25 -pix_fmt yuv420p -b:v 500k -minrate 500k -maxrate 500k -bufsize 500k -nal-hrd cbr";

const ffmpegWorkers = ({ page }: UploadsPage) =>
  page.workers().filter((one) => one.url().includes("/ffmpeg/")).length;

async function requestCount(harness: Harness, path: string, assetId: string): Promise<number> {
  const requests = await harness.control.listRequests(HLS + path);
  return requests.filter(({ body }) => (body as { assetId?: string } | undefined)?.assetId === assetId)
    .length;
}

async function expectNoFlood(harness: Harness, assetId: string): Promise<void> {
  const puts = (await harness.control.listBucketRequests()).filter(
    ({ method, key }) => method === "PUT" && key.includes(assetId),
  );
  const count = puts.length + (await requestCount(harness, "*", assetId));
  assert.ok(count <= MAX_REQUESTS, `${count} requests`);
}
