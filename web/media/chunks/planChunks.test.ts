import { expect, test } from "vitest";
import { runs, testMovie, testTrack } from "../../../local/media/testTrack";
import type { MovTrack } from "../container/sampleTable";
import { planChunks, summarizeChunkPlan } from "./planChunks";

const MDAT = { offset: 992, headerSize: 8 };
const plan = (track: Partial<MovTrack>, audio?: MovTrack) =>
  planChunks(testMovie(testTrack(track), audio), 2, MDAT);
const every = (frames: number) => Array.from({ length: Math.ceil(250 / frames) }, (_, i) => i * frames);

test.each<[rule: string, track: Partial<MovTrack>, chunks: string]>([
  [
    "cuts at the first keyframe after the target",
    { keyframeSamples: every(48) },
    "0@0+3.84 96@3.84+3.84 192@7.68+2.32",
  ],
  [
    "an edit that only removes the delay of B-frames moves nothing",
    { keyframeSamples: every(125), ctts: runs([250, 2000]), editMediaTime: 2000 },
    "0@0+5 125@5+5",
  ],
  ["an edit of 0.4 ms moves nothing", { keyframeSamples: every(125), editMediaTime: 10 }, "0@0+5 125@5+5"],
  [
    "hidden frames shorten the first chunk",
    { keyframeSamples: every(125), editMediaTime: 2000 },
    "0@0+4.92-2 125@4.92+5",
  ],
  [
    "a hidden chunk is left out",
    { keyframeSamples: every(100), editMediaTime: 110_000 },
    "100@0+3.6-10 200@3.6+2",
  ],
  [
    "also when the edit ends exactly with it",
    { keyframeSamples: every(125), editMediaTime: 125_000 },
    "125@0+5",
  ],
  [
    "the plan ends before samples without an offset",
    { sampleOffsets: new Float64Array(60) },
    "0@0+2 50@2+0.4",
  ],
])("%s", (_rule, track, expected) => {
  const chunks = plan(track).map(
    ({ sampleStart, startTime, duration, editTrim }) =>
      `${sampleStart}@${startTime}+${duration}${editTrim ? `-${editTrim.frames}` : ""}`,
  );
  expect(chunks.join(" ")).toBe(expected);
});

test("chunks tile the samples and their bytes", () => {
  expect(plan({ keyframeSamples: [0, 130] })).toMatchObject([
    { index: 0, sampleEnd: 130, mdatByteStart: 0, mdatByteEnd: 13_000 },
    { index: 1, sampleEnd: 250, mdatByteStart: 13_000, mdatByteEnd: 25_000 },
  ]);
});

test.each([
  [7.9, true],
  [8.5, undefined],
])("audio of %s s beside 10 s of video: padAudio is %s", (seconds, padAudio) => {
  const audio = testTrack({ handlerType: "soun", timescale: 10, stts: runs([seconds * 10, 1]) });
  expect(plan({}, audio)[0]?.padAudio).toBe(padAudio);
});

test.each([
  [100, 10e6, { targetChunkDuration: 2, hlsSegmentDuration: 2, chunkCount: 50, avgBitrateMbps: 80 }],
  [100, 25e6, { targetChunkDuration: 2, hlsSegmentDuration: 0.8 }],
  [100, 200e6, { targetChunkDuration: 1, hlsSegmentDuration: 0.5 }],
  [3, 1e6, { targetChunkDuration: 0.6, hlsSegmentDuration: 0.6 }],
])("summary of %s s at %s bytes per second", (seconds, rate, expected) => {
  const track = testTrack({
    stts: runs([seconds * 25, 1000]),
    stsz: new Uint32Array(seconds * 25).fill(rate / 25),
  });
  expect(summarizeChunkPlan(testMovie(track), seconds * rate)).toMatchObject(expected);
});
