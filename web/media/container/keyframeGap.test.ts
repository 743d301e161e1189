import { expect, test } from "vitest";
import { testTrack } from "../../../local/media/testTrack";
import { measureKeyframeGap } from "./keyframeGap";

test.each([
  ["the longest gap", [0, 50, 200], 6],
  ["the tail counts", [0, 50], 8],
  ["the time before the first keyframe does not", [200], 2],
  ["without a sync-sample table every frame is a keyframe", [], 0],
])("%s", (_rule, keyframeSamples, seconds) => {
  expect(measureKeyframeGap(testTrack({ keyframeSamples }))).toBe(seconds);
});
