import { clamp, isFiniteNumber, isPositiveNumber } from "../../../lib/numbers";
import type { DriftClass } from "../../sync/driftStats";

/*
 * A drift is expected minus element time, in seconds: positive when the element is behind. A cost is the
 * media time that an element loses by a seek or by a change of its playback rate.
 */

/** A playing element may sit this far from the record. */
export const DEAD_BAND_SECONDS = 0.12;
export const SEEK_THRESHOLD_SECONDS = 0.3;
export const VISIBILITY_THRESHOLD_SECONDS = 1.5;
export const NUDGE_TIMEOUT_SECONDS = 30;
const EDGE_THRESHOLD_SECONDS = 2;
const MAX_NUDGE_DRIFT_SECONDS = 1;
/** Too small to hear. */
const RATE_STEP = 0.05;
const CONVERGED_SECONDS = 0.03;
/** This close to the end of what is uploaded, seeking a viewer forward would only run it into the edge again. */
export const UPLOAD_LAG_SECONDS = 8;
const NEGLIGIBLE_RATE_COST_SECONDS = 0.05;
const AVAILABLE_END_MARGIN_SECONDS = 1;
const RESYNC_SECONDS = 10;

export type DriftDecision = { drift: number } & (
  | { kind: "none" }
  | { kind: "rate"; rate: number }
  | { kind: "seek"; to: number }
);

export interface DriftDecisionInput {
  expectedTime: number;
  elementTime: number;
  playing?: boolean;
  canRate?: boolean;
  /** The page has just become visible. */
  visibility?: boolean;
  nearEdge?: boolean;
  seekCost?: number;
  seekCostMeasured?: boolean;
  rateCost?: number;
  /** The rate of a running nudge. */
  nudgeRate?: number;
  uploading?: boolean;
  coolingDown?: boolean;
}

export function decideDriftCorrection(input: DriftDecisionInput): DriftDecision {
  const { expectedTime, playing, visibility, nearEdge, rateCost, nudgeRate = 1 } = input;
  const behind = expectedTime - input.elementTime;
  const drift = Math.abs(behind);
  const none = { kind: "none", drift } as const;
  if (input.coolingDown || (input.uploading && behind > 0 && drift <= UPLOAD_LAG_SECONDS)) return none;

  const lead = playing ? Math.max(0, input.seekCost ?? 0) : 0;
  const seek = { kind: "seek", to: expectedTime + lead, drift } as const;
  const isSteady = playing && !nearEdge && !visibility;
  if (!isSteady || !input.canRate) {
    if (isSteady && input.seekCostMeasured) return drift <= DEAD_BAND_SECONDS ? none : seek;
    const awayFromEdge = visibility ? VISIBILITY_THRESHOLD_SECONDS : SEEK_THRESHOLD_SECONDS;
    return drift <= Math.max(nearEdge ? EDGE_THRESHOLD_SECONDS : awayFromEdge, lead) ? none : seek;
  }

  if (nudgeRate !== 1) {
    if (nudgeConverged(behind, nudgeRate, rateCost)) return none;
    if (drift <= MAX_NUDGE_DRIFT_SECONDS) return { kind: "rate", rate: nudgeRate, drift };
  }
  if (drift <= DEAD_BAND_SECONDS) return none;
  return rateCanClose(behind, rateCost) ? { kind: "rate", rate: nudgeRateFor(behind), drift } : seek;
}

export const nudgeRateFor = (drift: number): number => 1 + Math.sign(drift) * RATE_STEP;

export const effectiveRateCost = (rateCost = 0): number =>
  rateCost < NEGLIGIBLE_RATE_COST_SECONDS ? 0 : rateCost;

/** A nudge pays the rate cost twice, at its start and its end: that hinders when behind and helps when ahead. */
export function rateCanClose(drift: number, rateCost?: number): boolean {
  const paid = 2 * effectiveRateCost(rateCost);
  const size = Math.abs(drift);
  if (size > MAX_NUDGE_DRIFT_SECONDS || size <= DEAD_BAND_SECONDS + paid) return false;
  return (size + Math.sign(drift) * paid) / RATE_STEP <= NUDGE_TIMEOUT_SECONDS;
}

export const isSeekPreferred = (canRate: boolean, rateCost?: number): boolean =>
  !canRate || !rateCanClose(SEEK_THRESHOLD_SECONDS, rateCost);

/** A nudge aims ahead of the record by the rate cost, which returning to normal speed will lose again. */
export function nudgeConverged(remaining: number, rate: number, rateCost?: number): boolean {
  const goal = -effectiveRateCost(rateCost);
  return rate > 1 ? remaining <= goal + CONVERGED_SECONDS : remaining >= goal - CONVERGED_SECONDS;
}

// Exponential averages. The first samples weigh more, so that a wrong starting value is soon forgotten.
export const learnSeekCost = (cost: number, sample: number, samples: number): number =>
  cost + Math.max(0.15, 1 / (samples + 2)) * (clamp(sample, 0, 1) - cost);

export const learnMissCost = (cost: number, sample: number, samples: number): number =>
  cost + Math.max(0.3, 1 / (samples + 1)) * (clamp(sample, 0, 5) - cost);

export const learnRateCost = (cost: number, sample: number): number =>
  cost + 0.4 * (clamp(sample, 0, 0.5) - cost);

export const rateSampleCost = (rate: number, elapsedSeconds: number, progressedSeconds: number): number =>
  rate * elapsedSeconds - progressedSeconds;

interface PeriodicCheck {
  elementTime: number;
  expectedTime: number;
  reachableEnd?: number | null;
  loading: boolean;
  wantPlay: boolean;
  intentPlay: boolean;
  nearEdge: boolean;
}

/** Whether the periodic check finds a reason to feed the record to the engine again. */
export function shouldCorrectPeriodically(check: PeriodicCheck): boolean {
  const { expectedTime, reachableEnd } = check;
  const agree = check.wantPlay === check.intentPlay;
  if (check.loading && agree) return false;
  const target = isFiniteNumber(reachableEnd) ? Math.min(expectedTime, reachableEnd) : expectedTime;
  const gap = Math.abs(check.elementTime - target);
  if (check.nearEdge && gap <= EDGE_THRESHOLD_SECONDS) return false;
  return gap > DEAD_BAND_SECONDS || !agree;
}

export const nearAvailableEnd = (
  position: number,
  availableUntil: number | null | undefined,
  margin = AVAILABLE_END_MARGIN_SECONDS,
): boolean => isFiniteNumber(availableUntil) && position > availableUntil - margin;

export function classifyDrift(
  expected: number,
  element: number,
  duration?: number,
): { kind: DriftClass; drift: number } {
  const drift = expected - element;
  if (isPositiveNumber(duration) && Math.abs(drift) > duration / 2) {
    return { kind: "wrap", drift: drift - Math.sign(drift) * duration };
  }
  return { kind: Math.abs(drift) > RESYNC_SECONDS ? "resync" : "drift", drift };
}
