import { expect, test } from "vitest";
import {
  BLACK_DETECTOR_INITIAL,
  type BlackDetectorSample,
  type BlackReport,
  pendingBlackReport,
  stepBlackFrameDetector,
} from "./blackFrameDetector";

type Step = { bytes?: number; frames?: number; lost?: number; width?: number };

/** One reading a second, each the growth since the one before. */
function watch(steps: Step[]) {
  let state = BLACK_DETECTOR_INITIAL;
  const reports: BlackReport[] = [];
  const sample: Required<BlackDetectorSample> = {
    atMs: 0,
    bytesReceived: 0,
    framesDecoded: 0,
    renderedWidth: 640,
    packetsLost: 0,
    packetsReceived: 0,
  };
  for (const { bytes = 0, frames = 0, lost = 0, width = 640 } of [{}, ...steps]) {
    sample.atMs += 1_000;
    sample.bytesReceived += bytes;
    sample.framesDecoded += frames;
    sample.packetsLost += lost;
    sample.packetsReceived += bytes > 0 ? 100 - lost : 0;
    sample.renderedWidth = width;
    const result = stepBlackFrameDetector(state, { ...sample });
    state = result.state;
    if (result.report) reports.push(result.report);
  }
  return { state, reports, now: sample.atMs };
}
const times = (count: number, step: Step) => Array.from({ length: count }, () => step);
const playing = { bytes: 12_500, frames: 25 };

test.each([
  ["a moving picture", times(20, playing), []],
  ["a muted track", times(7, { ...playing, width: 0 }), ["decode_render"]],
  ["frozen frames", [playing, ...times(9, { bytes: 12_500 })], ["decode_render"]],
  ["frozen frames, 5 % lost", times(6, { bytes: 12_500, lost: 5 }), ["decode_render"]],
  ["frozen frames, 6 % lost", times(6, { bytes: 12_500, lost: 6 }), ["network_loss"]],
  ["no data, twice", [playing, ...times(6, {}), playing, ...times(6, {})], ["no_data", "no_data"]],
])("%s", (_case, steps, reasons) => {
  expect(watch(steps).reports.map(({ reason }) => reason)).toEqual(reasons);
});

test("a report gives duration and loss, and is also sent when the viewer leaves before it is due", () => {
  expect(watch([playing, ...times(5, { bytes: 12_500, lost: 10 })]).reports).toEqual([
    { reason: "network_loss", durationMs: 5_000, packetLossPct: 10, bitrateKbps: 100 },
  ]);
  const { state, now } = watch([playing, {}, {}]);
  expect(pendingBlackReport(state, now + 2_000)).toBeUndefined();
  expect(pendingBlackReport(state, now + 3_000)).toEqual({ reason: "no_data", durationMs: 5_000 });
});
