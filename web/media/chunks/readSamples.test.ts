import { expect, test, vi } from "vitest";
import { runs, testTrack } from "../../../local/media/testTrack";
import { readChunkSamples, readSampleBytes, sampleRangeForTime } from "./readSamples";

const scattered = testTrack({ stsz: Uint32Array.of(2, 1, 3, 2), sampleOffsets: Float64Array.of(1, 3, 7, 4) });

test("packs samples in order, wherever they lie", async () => {
  const bytes = await readSampleBytes(new Blob(["-aabdd-ccc-"]), scattered, 0, 4);
  expect(new TextDecoder().decode(bytes)).toBe("aabcccdd");
});

test("reads interleaved tracks in one pass", async () => {
  const file = new Blob(["xaabddyccc-"]);
  const slice = vi.spyOn(file, "slice");
  const between = testTrack({ stsz: Uint32Array.of(1, 1), sampleOffsets: Float64Array.of(0, 6) });
  const { video, audio } = await readChunkSamples(
    file,
    { track: scattered, sampleStart: 0, sampleEnd: 4 },
    { track: between, sampleStart: 0, sampleEnd: 2 },
  );
  expect([video, audio].map((one) => Buffer.concat(one?.parts ?? []).toString())).toEqual(["aabcccdd", "xy"]);
  expect(slice.mock.calls).toEqual([[0, 10]]);
});

test("a file that has become shorter fails for good instead of yielding zeros", async () => {
  await expect(readSampleBytes(new Blob(["-aabdd-cc"]), scattered, 0, 4)).rejects.toMatchObject({
    name: "SourceAnalysisError",
    message: "This file couldn't be read. Pick it again.",
  });
});

test.each([
  ["a sample belongs to the time in which it ends", 0.25, 0.3, [2, 5]],
  ["a sum that falls just short of a boundary is on it", 0.1, 0.7, [1, 8]],
  ["across runs", 0.9, 0.6, [9, 12]],
  ["a time after the end has no samples", 5, 2, [15, 15]],
])("%s", (_rule, startSec, durationSec, expected) => {
  const track = testTrack({ timescale: 1000, stts: runs([10, 100], [5, 200]) });
  const { sampleStart, sampleEnd } = sampleRangeForTime(track, startSec, durationSec);
  expect([sampleStart, sampleEnd]).toEqual(expected);
});
