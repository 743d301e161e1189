import { expect, test } from "vitest";
import { runs, testMovie, testTrack } from "../../../local/media/testTrack";
import type { SourceMediaDescriptor } from "../../stores/sourceMedia";
import { describeSourceMedia } from "./describeSourceMedia";
import type { MovTrack } from "./sampleTable";

const colour = (transfer: number) => ({ primaries: 2, transfer, matrix: 2 });

test.each<[track: Partial<MovTrack>, field: keyof SourceMediaDescriptor, value: unknown]>([
  [{ videoProfileIdc: 66, videoConstraintFlags: 0xc0 }, "sourceVideoProfile", "Constrained Baseline"],
  [{ videoProfileIdc: 66, videoConstraintFlags: 0x80 }, "sourceVideoProfile", "Baseline"],
  [{ videoProfileIdc: 110 }, "sourcePixelFormat", undefined],
  [{ codecFourCC: "hev1", chromaFormatIdc: 2, videoBitDepth: 10 }, "sourcePixelFormat", "yuv422p10le"],
  [{ stts: runs([1, 1000]) }, "sourceFps", undefined],
  [{ colour: colour(18) }, "sourceHdr", true],
  [{ colour: colour(1) }, "sourceHdr", false],
  [{ colour: colour(2) }, "sourceHdr", undefined],
  [{ colour: colour(1), dolbyVision: { profile: 8, level: 4, blCompatibilityId: 2 } }, "sourceHdr", true],
])("%j gives %s %s", (track, field, value) => {
  expect(describeSourceMedia({ parsed: testMovie(testTrack(track)), fileName: "", fileSize: 0 })[field]).toBe(
    value,
  );
});

test.each([
  ["a.b.MP4", 40, { sourceContainer: "mp4", sourceBitrate: 20_000_000 }],
  ["clip.m4v", undefined, { sourceContainer: "mov" }],
  ["clip", 0, {}],
])("%s of %s s: what is unknown is absent", (fileName, duration, expected) => {
  expect(describeSourceMedia({ parsed: null, fileName, fileSize: 100_000_000, duration })).toStrictEqual(
    expected,
  );
});
