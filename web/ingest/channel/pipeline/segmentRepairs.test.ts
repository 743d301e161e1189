import { expect, test, vi } from "vitest";
import type { ParsedMovie } from "../../../media/container/sampleTable";
import type { FfmpegManager } from "../../../media/ffmpeg/FfmpegManager";
import { PipelineRun, type PipelineSink } from "./PipelineRun";
import { foldShortSegments, oversizedSegmentsToPatch, SegmentRepairs } from "./segmentRepairs";

test.each([
  [[2, 0.8, 3, 2], 9, "ab 2.8,c 3,d 2"],
  [[1.2, 1], 9, "ab 2.2"],
  [[1.5], 9, undefined],
  [[2, 0.8], 1, undefined],
])("folds %j under a cap of %d bytes", async (durations, cap, expected) => {
  const segments = durations.map((seconds, i) => ({
    filename: "",
    seconds,
    blob: new Blob(["abcd".charAt(i)]),
  }));
  const folded = foldShortSegments(segments, 2, cap)?.map(
    async (one) => `${await one.blob.text()} ${one.seconds}`,
  );
  expect(folded && (await Promise.all(folded)).join()).toBe(expected);
});

test.each([
  [10, 1],
  [100, 5],
  [300, 12],
])("of %d segments at most %d are patched", (count, most) => {
  const sizes = (oversized: number) =>
    Array.from({ length: count }, (_, index) => (index < oversized ? 2 : 1));
  expect(oversizedSegmentsToPatch(sizes(most), 1)).toHaveLength(most);
  expect(oversizedSegmentsToPatch(sizes(most + 1), 1)).toBeUndefined();
});

test("a repair that hangs is given up, with its instance", async () => {
  vi.useFakeTimers();
  const terminate = vi.fn();
  const manager = { transcodeTailToTs: () => new Promise(() => {}), terminate } as unknown as FfmpegManager;
  const movie = { videoTrack: null, audioTrack: null, tracks: [] };
  const segments = [{ filename: "stream0.ts", seconds: 2, blob: new Blob() }];
  const run = new PipelineRun({} as PipelineSink, {}, {});
  const appended = vi.fn();
  void new SegmentRepairs(run, manager, movie, segments).appendCloserSegment().then(appended);
  await vi.advanceTimersByTimeAsync(300_000);
  expect([appended.mock.calls, terminate.mock.calls.length]).toEqual([[[false]], 1]);
  vi.useRealTimers();
});

test.each([
  [30_000, 8.341667],
  [24_000, 10.427083],
])(
  "a long film at %d/1001 frames a second is repaired from the right frames on",
  async (timescale, seconds) => {
    const [segmentCount, framesEach, frameTicks] = [77, 250, 1001];
    const frames = segmentCount * framesEach;
    const videoTrack = {
      codecFourCC: "avc1",
      timescale,
      stts: [{ count: frames, duration: frameTicks }],
      stsz: new Uint32Array(frames),
      keyframeSamples: [0],
    };
    const encode = vi.fn(async (_input: string, _range: { startSec: number }) => new Uint8Array());
    const repairs = new SegmentRepairs(
      new PipelineRun({} as PipelineSink, {}, {}),
      { transcodeRangeToTs: encode, transcodeTailToTs: encode } as unknown as FfmpegManager,
      { videoTrack, audioTrack: null } as unknown as ParsedMovie,
      Array.from({ length: segmentCount }, (_, i) => ({
        filename: `stream${i}.ts`,
        seconds,
        blob: new Blob(),
      })),
    );
    await repairs.reencodeOversizedSegments([segmentCount - 1]);
    await repairs.appendCloserSegment();
    // FFmpeg drops the frames before the tick that is nearest to the start.
    const firstFrames = encode.mock.calls.map(([, { startSec }]) =>
      Math.ceil(Math.round(startSec * timescale) / frameTicks),
    );
    expect(firstFrames).toEqual([frames - framesEach, frames - 1]);
  },
);
