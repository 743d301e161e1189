import { expect, test } from "vitest";
import { box, hex } from "../../../../local/media/writeBoxes";
import type { MovTrack } from "../../../media/container/sampleTable";
import { buildVideoSampleTable, hevcCodecString, planSeek } from "./videoSampleTable";

const MOOV = box("moov", box("avcC", hex("01 64 00 1f")));
/** I P B, then an open group whose B-frame shows before its key frame. */
const TRACK: MovTrack = {
  handlerType: "vide",
  codecFourCC: "avc1",
  channelCount: 0,
  width: 640,
  height: 360,
  timescale: 10,
  stts: [{ count: 5, duration: 1 }],
  ctts: [1, 2, 0, 2, 0].map((duration) => ({ count: 1, duration })),
  editMediaTime: 1,
  stsc: [],
  chunkOffsets: new Float64Array(),
  stsz: new Uint32Array(5),
  sampleOffsets: new Float64Array(5),
  keyframeSamples: [0, 3],
};

test.each([
  ["before the first frame", -1, 0, 0],
  ["between two frames", 0.15, 0.1, 0],
  ["a hair before a frame", 0.39995, 0.4, 3],
  ["a frame that needs the group before its key frame", 0.3, 0.3, 0],
])("a seek to %s", (_rule, time, framePts, decodeFrom) => {
  const table = buildVideoSampleTable(TRACK, MOOV);
  expect(table?.codec).toBe("avc1.64001f");
  expect(table && planSeek(table, time)).toEqual({ framePts, decodeFrom });
});

test("video that starts late shows its first frame from the start, and the others later by whole frames", () => {
  const table = buildVideoSampleTable({ ...TRACK, editDelaySec: 0.26 }, MOOV);
  expect(table?.ptsAscending.slice(0, 2)).toEqual([0, expect.closeTo(0.4, 6)]);
});

test.each<[rule: string, change: Partial<MovTrack>]>([
  ["ProRes", { codecFourCC: "apch" }],
  ["a first sample that is no key frame", { keyframeSamples: [3] }],
  ["fewer times than samples", { stts: [{ count: 4, duration: 1 }] }],
])("refuses %s", (_rule, change) => {
  expect(buildVideoSampleTable({ ...TRACK, ...change }, MOOV)).toBeNull();
});

test.each([
  ["01 01 60000000 900000000000 5d", "hvc1.1.6.L93.90"],
  ["01 22 20000000 b00000000000 96", "hvc1.2.4.H150.B0"],
])("the hvcC %s is %s", (config, codec) => {
  expect(hevcCodecString(hex(config), "hvc1")).toBe(codec);
});
