import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { inspectFilm } from "../local/media/inspectFilm";
import { PRORES, writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openUploadsPage, UPLOADER, type UploadsPage } from "./support/uploadsPage";

const MEETING = "review";
const VIEWER = "mara@example.com";
const FPS = 25;
const FRAMES_PER_SEGMENT = 2 * FPS;

export default scenario("buffer-file", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const [copied, reencoded, short, uploads] = await Promise.all([
    writeTestFilm(join(folder, "copied.mp4"), { seconds: 18 }),
    writeTestFilm(join(folder, "reencoded.mov"), { seconds: 8, video: PRORES, audio: "-c:a pcm_s16le" }),
    writeTestFilm(join(folder, "short.mp4"), { seconds: 4 }),
    harness
      .desktop()
      .then((desktop) => desktop.page())
      .then((page) => openUploadsPage(harness, { page })),
    control.setPermissions(MEETING, UPLOADER, { canPresent: true }),
    control.setPermissions(MEETING, VIEWER, { permissionRole: "admin" }),
  ]);
  await attendMeeting(harness, UPLOADER, MEETING);
  const viewer = await openMeeting(harness, VIEWER, MEETING);

  harness.step("three files are added on a slow uplink; the first is presented with 4 of its 9 segments");
  await control.setUplink({ bitsPerSecond: 1_000_000 });
  await control.failBucket({ key: "segment_[4-8]", action: "hold", times: "always" });
  const added = await uploads.add(copied, reencoded, short);
  const copiedId = await uploads.untilPlayable(added[0]);
  await uploads.start();
  const roomId = (await control.listSeats())[0]?.roomId ?? "";
  await expectRestingFrame({ viewer }, 0);
  await viewer.evaluate(() => Object.assign(window, { wasNotReloaded: true }));
  await playbackBar(viewer).play();
  await untilPlaying({ viewer });
  await uploads.untilConfirmed(copiedId, 4);
  assert.deepEqual(await uploads.confirmed(copiedId), [0, 1, 2, 3]);
  await uploads.row(basename(added[1])).getByText("Queued").waitFor();
  await harness.screenshot(uploads.page, "queue");

  harness.step("the viewer runs into the end of what is uploaded, and plays on to the last frame");
  const untilAtGap = (page: Page) =>
    until("the player waits at the gap", () =>
      page.evaluate(() => (document.querySelector("video")?.currentTime ?? 0) > 7.8),
    );
  await untilAtGap(viewer);
  const latecomer = await openMeeting(harness, "noel@example.com", MEETING);
  await untilAtGap(latecomer);
  await control.stopFailingBucket();
  await untilPlaying({ viewer, latecomer }, (frame) => frame > 4 * FRAMES_PER_SEGMENT);
  await control.setUplink("unlimited");
  const anchors = (await control.listPlaybackRecords(roomId)).map(({ anchorPos }) => anchorPos);
  assert.ok(anchors.includes(8), "the room goes on from where it waited");
  await expectRestingFrame({ viewer, latecomer }, 18 * FPS - 1);
  await latecomer.close();
  assert.ok(await viewer.evaluate(() => "wasNotReloaded" in window));

  harness.step("all three are whole, with thumbnails of their segments, and counted once");
  await uploads.expectWholeFilm(copiedId, 18 * FPS);
  const reencodedId = await uploads.untilPlayable(added[1]);
  await uploads.expectWholeFilm(reencodedId, 8 * FPS);
  const shortId = await uploads.untilPlayable(added[2]);
  await uploads.expectWholeFilm(shortId, 4 * FPS);
  await expectThumbnails(uploads, copiedId, 9);
  await expectThumbnails(uploads, reencodedId, 4);
  const events = () =>
    Promise.all([copiedId, reencodedId, shortId].map((assetId) => eventsOf(harness, assetId)));
  // Each is sent by itself, and may overtake another.
  await until("all events have arrived", async () => (await events()).flat().length >= 8);
  assert.deepEqual(await events(), [
    ["fileUploadPlayable", "fileUploadReady", "fileUploadStart"],
    ["fileUploadPlayable", "fileUploadReady", "fileUploadStart"],
    ["fileUploadReady", "fileUploadStart"],
  ]);
  assert.deepEqual(await uploads.sentSegments(shortId), [0, 1]);

  harness.step("in a workspace with its own bucket the file lies there, and plays");
  const ownFolder = await control.connectOwnBucket("northlight", "northlight-media");
  await uploads.stop();
  const defaults = { data: { fileBufferDefault: "s3" } };
  await latecomer.request.put("/api/v1/workspaces/northlight/feature-defaults", defaults);
  await uploads.chooseWorkspace("Northlight Films");
  const [own] = await uploads.add(short);
  const ownId = await uploads.untilPlayable(own);
  await uploads.expectWholeFilm(ownId, 4 * FPS);
  assert.ok(
    ownFolder && (await control.locateObject(UPLOADER, ownId, "clear/init.mp4")).startsWith(ownFolder),
  );
  const listed = await control.listLocalFiles(UPLOADER);
  assert.equal(listed.at(-1)?.isCustomerBucket, true);
  const readsOwnBucket = viewer.waitForResponse(
    (one) => /\/dam-byos3\/.*segment_0/.test(one.url()) && one.ok(),
  );
  await uploads.start();
  await readsOwnBucket;
  await expectRestingFrame({ viewer }, 0);

  harness.step("the bucket has seen no credentials, and refuses changed, expired and foreign URLs");
  assert.deepEqual(
    (await control.listBucketRequests()).filter(({ hasCredentials }) => hasCredentials),
    [],
  );
  const valid = await presign(harness, uploads, "probe");
  await control.setPresignedUrlLife(0);
  const urls = [
    valid,
    valid.replace("segment_0", "segment_1"),
    await presign(harness, uploads, "probe"),
    valid.replace("user_iris", "user_noel"),
  ];
  const statuses = await uploads.page.evaluate((all) => {
    const body = new Blob(["x"], { type: "video/mp4" });
    return Promise.all(all.map(async (url) => (await fetch(url, { method: "PUT", body })).status));
  }, urls);
  assert.deepEqual(statuses, [200, 403, 403, 403]);
});

async function expectThumbnails(uploads: UploadsPage, id: string, count: number) {
  const root = (await uploads.masterUrl(id)).replace("clear/master.m3u8", "");
  const playlist = String(await uploads.download(`${root}thumbnails.m3u8`));
  assert.match(playlist, /#EXT-X-ENDLIST$/);
  const names = playlist.match(/thumbnails\/.*/g) ?? [];
  const { frames } = await inspectFilm(await Promise.all(names.map((name) => uploads.download(root + name))));
  const shownSegments = frames.map(({ number }) => Math.floor(number / FRAMES_PER_SEGMENT));
  assert.deepEqual(shownSegments, [...Array(count).keys()]);
}

async function eventsOf(harness: Harness, assetId: string): Promise<string[]> {
  return (await harness.control.listTelemetry("tracked"))
    .map(({ data }) => data as { eventName: string; properties: { assetId?: string } })
    .filter(
      ({ eventName, properties }) => eventName.startsWith("fileUpload") && properties.assetId === assetId,
    )
    .map(({ eventName }) => eventName)
    .sort();
}

async function presign({ origin }: Harness, { page }: UploadsPage, assetId: string): Promise<string> {
  const name = "clear/segment_0.m4s";
  const data = { assetId, names: [name] };
  const response = await page.request.post(`${origin}/api/v1/dam/hls/batch-presigned-urls`, { data });
  return (await response.json()).urls[name].uploadUrl;
}
