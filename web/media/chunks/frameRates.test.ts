import { expect, test } from "vitest";
import { runs, testMovie, testTrack } from "../../../local/media/testTrack";
import { outputFrames } from "./chunkVideoFilter";
import { hlsOutputFps, transcodeOutputRate } from "./frameRates";
import { planChunks } from "./planChunks";

test.each([
  [
    "a recording that mostly stands still runs at the rate of its motion",
    [
      [40, 533],
      [20, 16_000],
    ],
    30,
    640,
  ],
  [
    "a Matroska clip isn't judged by its last frame, and keeps it",
    [
      [19, 528],
      [10, 544],
      [1, 256],
    ],
    30,
    30,
  ],
] as const)("%s", (_rule, durations, rate, frames) => {
  const track = testTrack({
    timescale: 16_000,
    stts: runs(...durations.map(([a, b]) => [a, b] as [number, number])),
  });
  const [chunk] = planChunks(testMovie(track), 100, { offset: 0, headerSize: 8 });
  expect(transcodeOutputRate(track)).toBe(rate);
  expect(chunk && outputFrames(track, chunk).count).toBe(frames);
});

test("a copied film's rate doesn't depend on how long its last frame stays", () => {
  const track = testTrack({ timescale: 24_000, stts: runs([35_963, 1001], [1, 1]) });
  expect(hlsOutputFps(track, "remux")).toBe(24_000 / 1001);
});
