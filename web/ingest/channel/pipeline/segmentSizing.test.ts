import { expect, test } from "vitest";
import { endpointSecondsFor, predictEndpointSegmentSeconds, tailPadTarget } from "./segmentSizing";

test.each([
  [[2, 2, 2, 0.7], 2],
  [[1.6, 1.6], 1],
  [[1.92, 1.92], 2],
  [[4, 2, 6, 0.5], 2],
  [[31, 31], 30],
  [[], 1],
])("segments of %j seconds get an endpoint of %d", (durations, seconds) => {
  expect(endpointSecondsFor(durations)).toBe(seconds);
});

test("a high bitrate halves the predicted segments", () => {
  expect([500e6, 100e6].map((size) => predictEndpointSegmentSeconds(100, size))).toEqual([1, 2]);
});

test("the last frame is held for two seconds at most", () => {
  expect([tailPadTarget(6, 61), tailPadTarget(6, 64.5), tailPadTarget(2, 61)]).toEqual([0, 6, 2]);
});
