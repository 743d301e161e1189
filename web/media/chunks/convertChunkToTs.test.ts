import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { assertSameFilm, fromFirstFrame } from "../../../local/media/assertSameFilm";
import { inspectFilm } from "../../../local/media/inspectFilm";
import { ffmpegFaults } from "../../../local/media/nodeFfmpeg";
import { H264, type TestFilmOptions, testFilmFile } from "../../../local/media/testFilm";
import { analyzeSource } from "../analyzeSource";
import { FFMPEG_CONFIG } from "../ffmpeg/FfmpegInstance";
import { FfmpegManager } from "../ffmpeg/FfmpegManager";
import { adtsFrameOffsets, sliceAdtsRange } from "./adts";
import { type ChunkTsOptions, convertChunkToTs } from "./convertChunkToTs";
import type { ChunkPlanEntry } from "./planChunks";

let manager: FfmpegManager;
beforeEach(async () => {
  manager = new FfmpegManager();
  await manager.load(FFMPEG_CONFIG);
});
afterEach(() => {
  ffmpegFaults.exec = undefined;
  vi.useRealTimers();
});

const film = (options?: TestFilmOptions) => testFilmFile("a.mov", { seconds: 4, ...options });

async function convert(file: File, optionsFor: (chunk: ChunkPlanEntry) => ChunkTsOptions) {
  const { source, chunks } = await analyzeSource(file);
  const segments: Uint8Array[] = [];
  for (const chunk of chunks)
    segments.push((await convertChunkToTs(source, chunk, optionsFor(chunk))).tsData);
  return fromFirstFrame(await inspectFilm(segments));
}

test.each([
  ["copied on a manager", H264, "remux", false],
  ["copied on a pooled instance", H264, "remux", true],
  ["encoded on a manager, from an odd size", "-c:v mjpeg -q:v 3 -s 321x181", "transcode", false],
  ["encoded on a pooled instance", H264, "transcode", true],
] as const)("segments %s play as one film", async (_name, video, mode, isPooled) => {
  const file = await film({ video });
  const converted = await convert(file, () => ({ ffmpeg: isPooled ? manager.instance : manager, mode }));
  assertSameFilm(converted, await inspectFilm([file]), mode === "transcode" ? 25 : undefined);
});

test("a remux takes its share of the audio that was encoded for the whole file", async () => {
  const file = await film({ audio: "-c:a pcm_s16le" });
  const adts = await manager.encodeFileAudioToAacAdts(file);
  const frameAt = (seconds: number) => Math.round((seconds * 48_000) / 1024);
  const converted = await convert(file, ({ startTime, duration }) => ({
    ffmpeg: manager,
    mode: "remux",
    preEncodedAudio: sliceAdtsRange(
      adts,
      adtsFrameOffsets(adts),
      frameAt(startTime),
      frameAt(startTime + duration),
    ),
  }));
  expect(converted.beeps).toEqual([0, 1, 2, 3].map((second) => expect.closeTo(second, 1)));
});

test.each([undefined, false] as const)("a tail pad holds the last frame (audio: %s)", async (audio) => {
  const { frames, audioPackets } = await convert(await film({ audio }), ({ index }) => ({
    ffmpeg: manager,
    mode: "transcode",
    tailPadSec: index === 1 ? 0.8 : 0,
  }));
  expect(frames.slice(99).map(({ number }) => number)).toEqual(Array(21).fill(99));
  if (audio === undefined) expect(audioPackets.length * (1024 / 48_000)).toBeCloseTo(4.8, 1);
});

test("a conversion that hangs ends with the manager", async () => {
  const { source, chunks } = await analyzeSource(await film());
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  ffmpegFaults.exec = () => new Promise(() => vi.advanceTimersByTime(120_000));
  await expect(
    convertChunkToTs(source, chunks[1] as ChunkPlanEntry, { ffmpeg: manager, mode: "remux" }),
  ).rejects.toThrow("Chunk 1 (remux, 2.00s) timed out after 120s inside ffmpeg");
  expect(manager.instance.loaded).toBe(false);
});
