/** A large drift is either the two sides wrapping round a loop at different moments, or a lost position. */
export type DriftClass = "drift" | "wrap" | "resync";

/** What drift correction did to one element since the statistics were last taken. */
export interface DriftStats {
  seeks: number;
  nudges: number;
  worstDriftSec: number;
  loopWraps: number;
  resyncs: number;
  seeksBuffered: number;
  seeksUnbuffered: number;
  costBufferedMs: number;
  costBufferedN: number;
  costBufferedMaxMs: number;
  costUnbufferedMs: number;
  costUnbufferedN: number;
  costUnbufferedMaxMs: number;
}

export const emptyDriftStats = (): DriftStats => ({
  seeks: 0,
  nudges: 0,
  worstDriftSec: 0,
  loopWraps: 0,
  resyncs: 0,
  seeksBuffered: 0,
  seeksUnbuffered: 0,
  costBufferedMs: 0,
  costBufferedN: 0,
  costBufferedMaxMs: 0,
  costUnbufferedMs: 0,
  costUnbufferedN: 0,
  costUnbufferedMaxMs: 0,
});

const MAXIMA: readonly (keyof DriftStats)[] = ["worstDriftSec", "costBufferedMaxMs", "costUnbufferedMaxMs"];

const statsByElement = new WeakMap<HTMLMediaElement, DriftStats>();
const correctionCounts = new WeakMap<HTMLMediaElement, number>();

/** Adds `from` to `into`, in place. */
export function mergeDriftStats(into: DriftStats, from: Partial<DriftStats>): DriftStats {
  for (const [name, value] of Object.entries(from) as [keyof DriftStats, number][]) {
    into[name] = MAXIMA.includes(name) ? Math.max(into[name], value) : into[name] + value;
  }
  return into;
}

function add(element: HTMLMediaElement, stats: Partial<DriftStats>): void {
  statsByElement.set(element, mergeDriftStats(takeDriftStats(element), stats));
}

export function recordCorrection(
  element: HTMLMediaElement,
  kind: "seek" | "rate",
  drift: number,
  buffered: boolean | undefined,
  driftClass: DriftClass,
): void {
  correctionCounts.set(element, driftCorrectionCount(element) + 1);
  if (driftClass !== "drift") {
    add(element, driftClass === "wrap" ? { loopWraps: 1 } : { resyncs: 1 });
    return;
  }
  add(element, {
    worstDriftSec: Number.isFinite(drift) ? Math.abs(drift) : 0,
    ...(kind === "rate"
      ? { nudges: 1 }
      : { seeks: 1, seeksBuffered: Number(buffered === true), seeksUnbuffered: Number(buffered === false) }),
  });
}

export function recordSeekCost(element: HTMLMediaElement, buffered: boolean, costSeconds: number): void {
  if (!Number.isFinite(costSeconds)) return;
  const ms = Math.max(0, Math.round(costSeconds * 1000));
  add(
    element,
    buffered
      ? { costBufferedMs: ms, costBufferedN: 1, costBufferedMaxMs: ms }
      : { costUnbufferedMs: ms, costUnbufferedN: 1, costUnbufferedMaxMs: ms },
  );
}

/** Returns the element's statistics and starts them anew. */
export function takeDriftStats(element: HTMLMediaElement): DriftStats {
  const stats = statsByElement.get(element) ?? emptyDriftStats();
  statsByElement.delete(element);
  return stats;
}

/** Every correction ever made on the element; taking the statistics does not reset it. */
export const driftCorrectionCount = (element: HTMLMediaElement): number => correctionCounts.get(element) ?? 0;

export function driftAnalyticsProps(stats: DriftStats): Record<string, number> {
  const largeDrifts = {
    ...(stats.loopWraps > 0 && { driftLoopWraps: stats.loopWraps }),
    ...(stats.resyncs > 0 && { driftResyncs: stats.resyncs }),
  };
  if (stats.seeks === 0 && stats.nudges === 0) return largeDrifts;
  return {
    ...largeDrifts,
    driftSeeks: stats.seeks,
    driftNudges: stats.nudges,
    worstDriftMs: Math.round(stats.worstDriftSec * 1000),
    ...(stats.seeksBuffered > 0 && { driftSeeksBuffered: stats.seeksBuffered }),
    ...(stats.seeksUnbuffered > 0 && { driftSeeksUnbuffered: stats.seeksUnbuffered }),
    ...(stats.costBufferedN > 0 && {
      driftSeekCostBufferedMsAvg: Math.round(stats.costBufferedMs / stats.costBufferedN),
      driftSeekCostBufferedMsMax: stats.costBufferedMaxMs,
    }),
    ...(stats.costUnbufferedN > 0 && {
      driftSeekCostUnbufferedMsAvg: Math.round(stats.costUnbufferedMs / stats.costUnbufferedN),
      driftSeekCostUnbufferedMsMax: stats.costUnbufferedMaxMs,
    }),
  };
}
