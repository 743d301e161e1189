import { expect, test } from "vitest";
import {
  classifyDrift,
  type DriftDecisionInput,
  decideDriftCorrection,
  shouldCorrectPeriodically,
} from "./driftRules";

test.each<[string, behind: number, Partial<DriftDecisionInput>, object]>([
  ["inside the dead band", 0.1, {}, { kind: "none" }],
  ["behind", 0.5, {}, { rate: 1.05 }],
  ["ahead", -0.5, {}, { rate: 0.95 }],
  ["too far for a nudge", 1.2, {}, { to: 20.25 }],
  ["a nudge would cost more than it gains", 0.7, { rateCost: 0.3 }, { kind: "seek" }],
  ["a running nudge goes on into the dead band", 0.1, { nudgeRate: 1.05 }, { rate: 1.05 }],
  [
    "a running nudge goes on past 0 by its own cost",
    -0.1,
    { nudgeRate: 1.05, rateCost: 0.2 },
    { rate: 1.05 },
  ],
  ["paused and near", 0.25, { playing: false }, { kind: "none" }],
  ["paused: no lead", 0.35, { playing: false }, { to: 20 }],
  ["visible again and near", 1.2, { visibility: true }, { kind: "none" }],
  ["visible again and far", 1.6, { visibility: true }, { kind: "seek" }],
  ["behind an upload", 5, { uploading: true }, { kind: "none" }],
  ["ahead of an upload", -5, { uploading: true }, { kind: "seek" }],
  ["without rate, an unknown seek cost", 0.2, { canRate: false }, { kind: "none" }],
  ["without rate, a measured seek cost", 0.2, { canRate: false, seekCostMeasured: true }, { kind: "seek" }],
])("%s", (_name, behind, input, decision) => {
  const usual = { expectedTime: 20, elementTime: 20 - behind, playing: true, canRate: true, seekCost: 0.25 };
  expect(decideDriftCorrection({ ...usual, ...input })).toMatchObject(decision);
});

test.each<[string, Partial<Parameters<typeof shouldCorrectPeriodically>[0]>, boolean]>([
  ["a small gap", { elementTime: 19.9 }, false],
  ["a larger gap", { elementTime: 19.8 }, true],
  ["another intent", { intentPlay: false }, true],
  ["a gap near the edge", { elementTime: 18.1, nearEdge: true }, false],
  ["a gap beyond what exists", { elementTime: 15, reachableEnd: 15 }, false],
  ["a gap while loading", { elementTime: 5, loading: true }, false],
])("the periodic check of %s", (_name, check, isNeeded) => {
  const inStep = { elementTime: 20, expectedTime: 20, wantPlay: true, intentPlay: true };
  expect(shouldCorrectPeriodically({ ...inStep, loading: false, nearEdge: false, ...check })).toBe(isNeeded);
});

test("a loop wrap is measured the short way round", () => {
  expect(classifyDrift(1, 59, 60)).toEqual({ kind: "wrap", drift: 2 });
  expect(classifyDrift(100, 85).kind).toBe("resync");
});
