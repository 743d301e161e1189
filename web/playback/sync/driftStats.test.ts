import { expect, test } from "vitest";
import {
  driftAnalyticsProps,
  driftCorrectionCount,
  recordCorrection,
  recordSeekCost,
  takeDriftStats,
} from "./driftStats";

test("doesn't count loop wraps as drift, and resets all but the count of corrections when read", () => {
  const element = {} as HTMLMediaElement;
  recordCorrection(element, "seek", 5, true, "wrap");
  expect(driftAnalyticsProps(takeDriftStats(element))).toEqual({ driftLoopWraps: 1 });
  recordCorrection(element, "seek", -1.25, true, "drift");
  recordCorrection(element, "rate", 0.5, undefined, "drift");
  for (const cost of [0.3, 0.1]) recordSeekCost(element, true, cost);
  expect(driftAnalyticsProps(takeDriftStats(element))).toEqual({
    driftSeeks: 1,
    driftNudges: 1,
    worstDriftMs: 1250,
    driftSeeksBuffered: 1,
    driftSeekCostBufferedMsAvg: 200,
    driftSeekCostBufferedMsMax: 300,
  });
  expect(driftCorrectionCount(element)).toBe(3);
});
