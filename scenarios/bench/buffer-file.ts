/*
 * Measures how fast the uploads page buffers a video file, and whether its memory grows with the
 * file. A minute of film and a small one are sent over limited uplinks and compared with plain
 * PUTs of the same segment sizes; then a film of more than 8 GiB goes to storage, into a channel,
 * and to storage again with a seek. The limits and delays are set on the one harness that all
 * parts use, so each part lifts its own before the next begins. The time of the first huge upload
 * is handed on as the yardstick for the channel.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { OVER_4_GIB_SECONDS, writeLargeFilm } from "../../local/media/largeFilm";
import { writeTestFilm } from "../../local/media/testFilm";
import type { Bench, Figure } from "../support/bench";
import { browserMemoryMib } from "../support/browserMemory";
import { assert, pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { signIn } from "../support/signIn";
import { openUploadsPage, UPLOADER, type UploadsPage } from "../support/uploadsPage";

const UPLINK = { bitsPerSecond: 20_000_000 };
const NARROW_UPLINK = { bitsPerSecond: 2_000_000 };
/**
 * The constant bitrate and the fixed distance of 50 frames between key frames keep the segments
 * about equally large. 120 s at 1 Mbit/s are about 15 MB of video, which take about 60 s at 2
 * Mbit/s, so the uplink needs half the film's duration.
 */
const NARROW_FILM = {
  seconds: 120,
  video:
    "-c:v libx264 -preset veryfast -g 50 -pix_fmt yuv420p -b:v 1M -minrate 1M -maxrate 1M -bufsize 1M -nal-hrd cbr",
};
/** Of a service on another continent. */
const ANSWER_MS = 150;
const SEEK_FRACTION = 0.8;
const LONGEST_UPLOAD_MS = 3_600_000;
const MEMORY_SAMPLE_PAUSE_MS = 750;

interface Film {
  path: string;
  seconds: number;
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
const seconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
/**
 * 13 s against a plain 10 s give 1.3. Both arguments are milliseconds, and the limit is the
 * highest quotient allowed.
 */
const ratio = (what: string, ms: number, plainMs: number, atMost: number): Figure => ({
  what,
  value: ms / plainMs,
  unit: "times",
  atMost,
  from: `${seconds(ms)} against ${seconds(plainMs)}`,
});

/** A fresh page, on which FFmpeg has had time to load, as it has while a person chooses a file. */
async function openPage(harness: Harness): Promise<UploadsPage> {
  const uploads = await openUploadsPage(harness);
  // The load begins when the chooser opens, and goes on after it was closed without a file.
  await uploads.addFiles();
  await until("FFmpeg is preloaded", () =>
    uploads.page.workers().some((one) => one.url().includes("/ffmpeg/")),
  );
  // A worker is listed as soon as it exists, which says nothing about how far its load has come.
  // The pause leaves time for the rest, so that it isn't counted in the times taken later.
  await uploads.page.waitForTimeout(2_000);
  return uploads;
}

/**
 * Gives back addedAt too, so that a caller can time the completion from the same moment as the
 * wait until playable.
 */
async function addUntilPlayable(uploads: UploadsPage, { path }: Pick<Film, "path">) {
  const addedAt = performance.now();
  const [added] = await uploads.add(path);
  const id = await uploads.untilPlayable(added);
  return { id, addedAt, playableMs: performance.now() - addedAt };
}

/**
 * Polls until the upload is sealed; an upload that isn't known yet counts as not sealed.
 * onProgress is awaited within the poll, so a slow callback spaces out the polls, and the
 * completion is noticed that much later.
 */
function untilCompleted(uploads: UploadsPage, id: string, onProgress?: (percent: number) => Promise<void>) {
  return until(
    "the upload completes",
    async () => {
      const { plan, isSealed } = (await uploads.upload(id)) ?? {};
      const { length } = await uploads.confirmed(id);
      // With 30 of 120 planned segments confirmed this reports 25. The 1 stands in for the count
      // while there is no plan, which avoids a division by undefined.
      await onProgress?.((100 * length) / (plan?.segmentDurations.length ?? 1));
      return isSealed;
    },
    { withinMs: LONGEST_UPLOAD_MS, everyMs: 250 },
  );
}

/** Deletes the upload and frees its disk space. */
async function discard({ page }: UploadsPage, id: string): Promise<void> {
  await page.request.delete("/api/v1/dam/local-files", { data: { s3Key: id } });
  await page.context().close();
}

/** The plain way: one PUT after the other, of these sizes. Returns how long each took. */
function putPlainly(page: Page, sizes: number[]): Promise<number[]> {
  return page.evaluate(async (sizes) => {
    const names = sizes.map((_, index) => `clear/segment_${index}.m4s`);
    // One request signs all names before any clock starts, so the durations hold nothing but the
    // PUTs.
    const signed = await fetch("/api/v1/dam/hls/batch-presigned-urls", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ assetId: "plain", names }),
    });
    const { urls } = await signed.json();
    const durations = [];
    for (const [index, name] of names.entries()) {
      const body = new Blob([new Uint8Array(sizes[index] ?? 0)], { type: "video/mp4" });
      const startedAt = performance.now();
      // A refused PUT throws, since its quick answer would otherwise pass for a fast upload and
      // spoil the yardstick.
      if (!(await fetch(urls[name].uploadUrl, { method: "PUT", body })).ok)
        throw new Error(`${name} was refused`);
      durations.push(performance.now() - startedAt);
    }
    return durations;
  }, sizes);
}

/**
 * Uploads the film once in full for the first two figures, then a second time on the same page for
 * the seek. The second upload is discarded as soon as the seek is answered.
 */
async function* onSlowUplink(harness: Harness, film: Film): AsyncIterable<Figure> {
  await harness.control.setUplink(UPLINK);
  const uploads = await openPage(harness);
  const { id, addedAt, playableMs } = await addUntilPlayable(uploads, film);
  await untilCompleted(uploads, id);
  const completedMs = performance.now() - addedAt;
  // Read before putPlainly sends segments of its own, so that the sizes are those of the product's
  // upload.
  const sizes = (await harness.control.listBucketRequests())
    .filter(({ method, key }) => method === "PUT" && key.endsWith(".m4s"))
    .map(({ bytes }) => bytes);

  // The uplink's rate is fixed, so these seven PUTs tell how long all of them take.
  const target = Math.floor(sizes.length * SEEK_FRACTION);
  // With 30 segments the target is 24, so this takes numbers 0 to 2 and 23 to 26. The durations
  // come back in the same order: the first three are the yardstick for the start, the last four
  // for the seek.
  const sampled = [...sizes.slice(0, 3), ...sizes.slice(target - 1, target + 3)];
  const plainMs = await putPlainly(uploads.page, sampled);
  yield ratio("until playable, against three plain PUTs", playableMs, sum(plainMs.slice(0, 3)), 1.6);
  // Scales the sampled time up by bytes. If seven segments of 1 MB took 2.8 s, 30 MB would take
  // 2.8 × 30 / 7 = 12 s.
  yield ratio(
    "until completed, against plain PUTs",
    completedMs,
    (sum(plainMs) * sum(sizes)) / sum(sampled),
    1.3,
  );

  const second = await addUntilPlayable(uploads, film);
  const seekedAt = performance.now();
  const { length: confirmedBefore } = await uploads.confirmed(second.id);
  // For a film of 60 s this seeks to 49 s. The wait that follows counts confirmed segments, and
  // four more than before are taken as the answer, hence the four plain PUTs in the comparison.
  await uploads.seekPreview(film.seconds * SEEK_FRACTION + 1);
  await uploads.untilConfirmed(second.id, confirmedBefore + 4);
  const seekMs = performance.now() - seekedAt;
  yield ratio("from a seek to its answer, against four plain PUTs", seekMs, sum(plainMs.slice(3)), 2);
  await discard(uploads, second.id);
  await harness.control.setUplink("unlimited");
}

/**
 * Each segment costs the same, so an hour of film has the same ratio. They are small, so that they are encoded faster
 * than sent, also on a busy machine.
 */
async function* withDistantService(harness: Harness, path: string): AsyncIterable<Figure> {
  const { control } = harness;
  const uploads = await openPage(harness);
  await control.setUplink(NARROW_UPLINK);
  // Only delays the answers. The count is far higher than the number of requests here, so the
  // delay lasts until stopFailing. That comes before putPlainly, whose signing request has a path
  // of the same pattern.
  await control.fail({ path: "/api/v1/dam/hls/*", delayMs: ANSWER_MS, times: 1_000_000 });
  await control.forget();
  const segmentSizes = async () =>
    (await control.listBucketRequests())
      .filter(({ method, key }) => method === "PUT" && key.endsWith(".m4s"))
      .map(({ bytes }) => bytes);
  const { id } = await addUntilPlayable(uploads, { path });
  const startedAt = performance.now();
  // The clock starts when the film is playable, so segments sent by then must not count for the
  // plain way either. If 3 of 60 were already sent, slice(3) leaves the other 57.
  const { length: sentBefore } = await segmentSizes();
  await untilCompleted(uploads, id);
  const completedMs = performance.now() - startedAt;
  await control.stopFailing();

  const plainMs = await putPlainly(uploads.page, (await segmentSizes()).slice(sentBefore));
  yield ratio(`with ${ANSWER_MS} ms for each answer, against plain PUTs`, completedMs, sum(plainMs), 1.1);
  await discard(uploads, id);
  await control.setUplink("unlimited");
}

/**
 * Yields its figures and returns the milliseconds from adding the file to its completion, which a
 * caller receives as the value of yield*. With a seek, the ratio of the playable times is left
 * out. Memory is sampled from the moment the film is playable.
 */
async function* uploadHuge(
  harness: Harness,
  film: Film,
  minutePlayableMs: number,
  withSeek: boolean,
): AsyncGenerator<Figure, number> {
  const uploads = await openPage(harness);
  const { id, addedAt, playableMs } = await addUntilPlayable(uploads, film);
  if (withSeek) await uploads.seekPreview(film.seconds * SEEK_FRACTION);
  else yield ratio("8 GiB: until playable, against a minute", playableMs, minutePlayableMs, 2);

  const memory = trackMemory(uploads.page);
  // untilCompleted reports percent, while sample expects a fraction from 0 to 1.
  await untilCompleted(uploads, id, (percent) => memory.sample(percent / 100));
  const completedMs = performance.now() - addedAt;
  yield memory.figure(`8 GiB${withSeek ? " with a seek to 80 %" : ""}`, completedMs);
  await discard(uploads, id);
  return completedMs;
}

/**
 * The memory in each quarter of the work. It must not grow with the file, nor with its thumbnails. The first quarter
 * doesn't count: the page is still filling its caches. Nor does the highest tenth of the samples: a single one that comes
 * just before the garbage collector would decide.
 */
function trackMemory(page: Page) {
  const quarters: number[][] = [[], [], [], []];
  // Of 11 sorted samples this takes index 9, which skips the highest one; of 21 it takes index 18,
  // which skips two. A single sample is its own peak, and a quarter without samples gives 0. The
  // copy keeps sort from reordering the stored samples.
  const peakOf = (samples: number[]) =>
    [...samples].sort((a, b) => a - b)[Math.floor(0.9 * (samples.length - 1))] ?? 0;
  return {
    async sample(progress: number): Promise<void> {
      // A progress of 0.6 falls into index 2. At exactly 1 the product is 4, which Math.min brings
      // back to the last quarter.
      quarters[Math.min(3, Math.floor(progress * 4))]?.push(await browserMemoryMib(page));
      // Reading the memory maps holds up the processes that are measured.
      await pause(MEMORY_SAMPLE_PAUSE_MS);
    },
    // Peaks of 800 MiB in the second quarter and 840 MiB in the last give 1.05, the most that is
    // allowed. The peaks of all four quarters are listed, although only two decide.
    figure(what: string, completedMs: number): Figure {
      const peaks = quarters.map(peakOf);
      return {
        what: `${what}: peak memory of the last quarter against the second`,
        value: (peaks[3] ?? 0) / (peaks[1] ?? 0),
        unit: "times",
        atMost: 1.05,
        from: `${peaks.map(Math.round).join(", ")} MiB; completed in ${seconds(completedMs)}`,
      };
    },
  };
}

/** The same file into a MediaPackage channel. */
async function* bufferIntoChannel(harness: Harness, film: Film, storageMs: number): AsyncIterable<Figure> {
  const page = await (await harness.person()).newPage();
  await signIn(harness, page.context(), UPLOADER);
  await page.goto(`${harness.origin}/scenarios/channel-routes/index.html`);
  await page.getByLabel("Video file").setInputFiles(film.path);
  const startedAt = performance.now();
  const elapsed = () => performance.now() - startedAt;
  let isRunning = true;
  // Runs beside the loop below, which samples memory and watches the channel meanwhile. The flag
  // falls on success and on failure alike, so that the loop ends either way.
  const buffering = page
    .evaluate(() => window.bufferPickedFile({}))
    .finally(() => {
      isRunning = false;
    });
  const memory = trackMemory(page);
  let playableMs = 0;
  while (isRunning) {
    const [channel] = await harness.control.listChannels(UPLOADER);
    const served = channel?.playlist?.segments ?? [];
    // Keeps the first time at which five segments were seen, because ||= assigns only while the
    // value is still 0. Each turn of the loop includes the pause in memory.sample, so this time is
    // no finer than about a second.
    if (served.length >= 5) playableMs ||= elapsed();
    // Progress is the served duration relative to the film's: 900 s out of 3,600 s is 0.25.
    // Without a channel or playlist yet, it is 0.
    await memory.sample(sum(served.map((segment) => segment.seconds)) / film.seconds);
  }
  const { channelId } = await buffering;
  const completedMs = elapsed();
  yield memory.figure("8 GiB into a channel", completedMs);
  yield { what: "8 GiB into a channel: until five segments are served", value: playableMs / 1000, unit: "s" };
  yield {
    what: "8 GiB into a channel, against the same file to storage",
    value: completedMs / storageMs,
    unit: "times",
    from: `${seconds(completedMs)} against ${seconds(storageMs)}`,
  };
  await page.request.delete(`/api/v1/mediapackage/channels/${channelId}`);
  await page.context().close();
}

/** The first four figures take four minutes. For the others, a large film is buffered whole, three times: 18 GB of disk. */
const bench: Bench = {
  async *measure() {
    const harness = new Harness("buffer-file");
    try {
      await harness.open();
      const folder = await harness.temporaryFolder();
      const film = async (seconds: number) => ({
        path: await writeLargeFilm(join(folder, `${seconds}.mp4`), seconds),
        seconds,
      });
      const minute = await film(60);
      yield* onSlowUplink(harness, minute);
      yield* withDistantService(harness, await writeTestFilm(join(folder, "narrow.mp4"), NARROW_FILM));

      const huge = await film(2 * OVER_4_GIB_SECONDS);
      // The figures speak of 8 GiB, so a film that came out smaller stops the bench here, before
      // the long uploads.
      assert.ok((await stat(huge.path)).size > 8 * 1024 ** 3);
      // The minute is added again because the uplink is unlimited by now. Its earlier time was
      // taken on a slow one and couldn't be compared with the huge film's.
      const uploads = await openPage(harness);
      const { id, playableMs } = await addUntilPlayable(uploads, minute);
      await discard(uploads, id);
      const storageMs = yield* uploadHuge(harness, huge, playableMs, false);
      yield* bufferIntoChannel(harness, huge, storageMs);
      yield* uploadHuge(harness, huge, playableMs, true);
    } finally {
      await harness.close();
    }
  },
};

export default bench;
