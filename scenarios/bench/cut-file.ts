/*
 * Measures the page that cuts a film into chunks, against native ffmpeg working on the same film.
 * One cutter page serves three measurements in turn: copying a minute, re-encoding ProRes, and a
 * file of more than 4 GiB. The first two give ratios of seconds. The last checks how much is read,
 * whether the final chunk holds the right frames and how long the page's thread was blocked.
 */
import { join } from "node:path";
import {
  FULL_HD,
  GRAIN,
  LARGE_FILM_LOOP_FRAMES,
  OVER_4_GIB_SECONDS,
  writeLargeFilm,
} from "../../local/media/largeFilm";
import { runFfmpeg, words } from "../../local/media/runFfmpeg";
import { PRORES, writeTestFilm } from "../../local/media/testFilm";
import type { Bench, Figure } from "../support/bench";
import { Harness } from "../support/harness";
import { type CutterPage, openCutter } from "../support/openCutter";

const COPY_SECONDS = 60;
const ENCODE_SECONDS = 28;
/**
 * At the films' 25 frames a second this is 2 s, the same length as the segments that measureCopy
 * makes with ffmpeg.
 */
const FRAMES_PER_CHUNK = 50;
/**
 * The fragment duration is in microseconds, so about 1,000 s. That is longer than the films
 * converted with it, and each output becomes a single fragment.
 */
const FMP4 = "-f mp4 -movflags empty_moov+default_base_moof -frag_duration 999999999";

async function secondsOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return (performance.now() - startedAt) / 1000;
}

function ratio(what: string, pageSec: number, plainSec: number, atMost: number): Figure {
  return {
    what,
    value: pageSec / plainSec,
    unit: "×",
    atMost,
    from: `${pageSec.toFixed(2)} s against ${plainSec.toFixed(2)} s`,
  };
}

/** From the picked file to its last segment, the loading of FFmpeg included. */
async function timeCut(cutter: CutterPage, path: string): Promise<number> {
  // Ends an FFmpeg that an earlier measurement has left loaded; without this only the first cut
  // would pay for the loading. Picking the file stays outside the clock.
  await cutter.call("terminateFFmpeg");
  await cutter.pick(path);
  return secondsOf(async () => {
    await cutter.call("analyze");
    await cutter.call("cut");
  });
}

async function measureCopy(cutter: CutterPage, folder: string): Promise<Figure[]> {
  const film = await writeLargeFilm(join(folder, "minute.mp4"), COPY_SECONDS);
  const output = join(folder, "out.mp4");
  // Prepares the 30 inputs, 0.mov to 29.mov, before any clock starts, so the comparison contains
  // only the 30 runs that convert them.
  await runFfmpeg([
    "-i",
    film,
    ...words("-c copy -f segment -segment_time 2 -reset_timestamps 1"),
    join(folder, "%d.mov"),
  ]);

  const pageSec = await timeCut(cutter, film);
  const chunkByChunkSec = await secondsOf(async () => {
    for (let chunk = 0; chunk < COPY_SECONDS / 2; chunk++) {
      const input = join(folder, `${chunk}.mov`);
      // A process is started for each chunk, so its start-up is counted 30 times here but only
      // once in the copy of the whole file. That is why the two limits lie so far apart.
      await runFfmpeg(["-fflags", "+genpts", "-i", input, ...words(`-c:v copy -c:a copy ${FMP4}`), output]);
    }
  });
  const wholeSec = await secondsOf(() => runFfmpeg(["-i", film, "-c", "copy", output]));
  return [
    ratio("copying a minute, against ffmpeg run once for each chunk", pageSec, chunkByChunkSec, 2),
    ratio("the same against one copy of the whole file", pageSec, wholeSec, 20),
  ];
}

async function measureEncode(cutter: CutterPage, folder: string): Promise<Figure[]> {
  const options = {
    seconds: ENCODE_SECONDS,
    size: FULL_HD,
    video: `${GRAIN} ${PRORES}`,
    audio: "-c:a pcm_s16le -ac 2",
  };
  const film = await writeTestFilm(join(folder, "prores.mov"), options);
  const pageSec = await timeCut(cutter, film);
  const encode = `-c:v libx264 -preset ultrafast -pix_fmt yuv420p -r 25 -fps_mode cfr -c:a aac -b:a 128k ${FMP4}`;
  const plainSec = await secondsOf(() => runFfmpeg(["-i", film, ...words(encode), join(folder, "out.mp4")]));
  return [ratio("re-encoding ProRes with the pool, against one ffmpeg on all cores", pageSec, plainSec, 8)];
}

async function measureHugeFile(cutter: CutterPage, folder: string): Promise<Figure[]> {
  const { page } = cutter;
  await cutter.pick(await writeLargeFilm(join(folder, "huge.mp4"), OVER_4_GIB_SECONDS));
  // The interval ticks every few milliseconds while the thread is free, so a long gap between two
  // ticks is a block: ticks at 1,000 and 1,180 ms give 180. It runs before analyze is called and
  // therefore covers the analysis and the cut.
  await page.evaluate(() => {
    let lastTickAt = performance.now();
    const blocks = Object.assign(window, { longestBlockMs: 0 });
    setInterval(() => {
      blocks.longestBlockMs = Math.max(blocks.longestBlockMs, performance.now() - lastTickAt);
      lastTickAt = performance.now();
    });
  });
  const { bytesRead, moovSize, chunkCount, sourceMedia, duration } = await cutter.call("analyze");
  // Cuts only the last chunk, whose position in the file lies furthest back, where offsets are
  // largest.
  await cutter.call("cut", chunkCount - 1);
  const longestBlockMs = await page.evaluate(() => Reflect.get(window, "longestBlockMs") as number);

  const { frames } = await cutter.inspectCut();
  // With 100 chunks the last one starts at frame 4,950. Its frame at index 10 must then lie at
  // 4,960 / 25 = 198.4 s, within a millisecond. The film repeats a loop of pictures, so the number
  // expected in the picture is the remainder after dividing by the loop's length.
  const first = (chunkCount - 1) * FRAMES_PER_CHUNK;
  const rightFrames = frames.filter(
    ({ number, timeSec }, index) =>
      number === (first + index) % LARGE_FILM_LOOP_FRAMES && Math.abs(timeSec - (first + index) / 25) < 0.001,
  );
  // The size is worked out from the analysis: 20 Mbit/s over 2,000 s are 5 billion bytes, or 4.66
  // GiB. An unknown bitrate gives 0 and misses the minimum.
  return [
    {
      what: "size of the huge file",
      value: ((sourceMedia.sourceBitrate ?? 0) * duration) / 8 / 1024 ** 3,
      unit: "GiB",
      atLeast: 4,
    },
    {
      what: "read beyond its moov to analyse it",
      value: bytesRead - moovSize,
      unit: "bytes",
      atMost: 1024 ** 2,
      from: `moov of ${moovSize} bytes`,
    },
    {
      what: "right frames in its last chunk",
      value: rightFrames.length,
      unit: "frames",
      atLeast: FRAMES_PER_CHUNK,
    },
    { what: "longest block of the page's thread meanwhile", value: Math.round(longestBlockMs), unit: "ms" },
  ];
}

const bench: Bench = {
  async *measure() {
    const harness = new Harness("cut-file");
    try {
      await harness.open();
      const folder = await harness.temporaryFolder();
      const cutter = await openCutter(await harness.person());
      // They run one after the other on the same page, and the figures of each come out only when
      // it has finished.
      for (const measure of [measureCopy, measureEncode, measureHugeFile])
        yield* await measure(cutter, folder);
    } finally {
      await harness.close();
    }
  },
};

export default bench;
