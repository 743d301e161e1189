import { expect, test } from "vitest";
import { runs, testTrack } from "../../../local/media/testTrack";
import type { MovTrack } from "../container/sampleTable";
import { checkMediaPackageIngest, dolbyVisionColourWarning } from "./ingestVerdict";

const sps = (numUnitsInTick: number, timeScale: number) => ({
  h264VuiTiming: { timingInfoPresent: true, numUnitsInTick, timeScale, fixedFrameRate: true },
});

test.each<[track: Partial<MovTrack>, reason?: string, fixable?: string]>([
  [sps(1, 50)],
  [{ timescale: 30_000, ...sps(1001, 60_000) }],
  [{ codecFourCC: "hvc1", h264ProfileIdc: 122 }],
  [{ handlerType: "soun" }, "No video track found in this file."],
  [{ codecFourCC: "apch" }, "Apple ProRes video isn't supported by our HLS pipeline."],
  [{ codecFourCC: "av01", videoBitDepth: 10 }, "AV1 10-bit isn't"],
  [{ codecFourCC: "xd5c" }, `video codec "xd5c" isn't`],
  [{ stts: [] }, "variable-frame-rate"],
  [{ stts: runs([94, 1000], [6, 1021]) }, "variable-frame-rate"],
  [{ stts: runs([94, 1000], [6, 1020]) }, "variable-frame-rate", "near-cfr"],
  [{ h264ProfileIdc: 122, timescale: 48_000 }, "H.264 profile 122 (not 4:2:0 chroma)"],
  [{ timescale: 48_000 }, "Source framerate 48.000 fps isn't", "near-cfr"],
  [{}, "lacks VUI timing", "sps-vui"],
  [sps(1, 60), "H.264 SPS framerate (30.000) disagrees with container (25.000)."],
])("%j: %s", (track, reason, fixable) => {
  expect(checkMediaPackageIngest(testTrack(track))).toEqual(
    reason ? { ok: false, reason: expect.stringContaining(reason), fixable } : { ok: true },
  );
});

test.each([
  ["dvh1", { profile: 8, level: 6, blCompatibilityId: 1 }, undefined],
  ["dvh1", { profile: 5, level: 6, blCompatibilityId: 0 }, "Dolby Vision (Profile 5)"],
  ["dvhe", undefined, "Dolby Vision (an unknown profile)"],
  ["hvc1", undefined, undefined],
])("Dolby Vision warning for %s with %j", (codecFourCC, dolbyVision, start) => {
  expect(dolbyVisionColourWarning(testTrack({ codecFourCC, dolbyVision }))?.split(":")[0]).toBe(start);
});
