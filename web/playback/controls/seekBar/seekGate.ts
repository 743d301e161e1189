import type { TimeRange } from "../../sync/bufferedRanges";

interface SeekGate {
  target: number;
  /** Only a file that is still being ingested is gated. */
  seekGated: boolean;
  buffered: readonly TimeRange[];
  ingestEdge: number;
  liveEdgeMargin?: number;
  tolerance?: number;
}

/** Keeps seeks away from the edge of an ingest, where the segments may not be served yet. */
export function isSeekAllowed(gate: SeekGate): boolean {
  const { target, seekGated, buffered, ingestEdge, liveEdgeMargin = 15, tolerance = 0.75 } = gate;
  if (!seekGated || buffered.length === 0) return true;
  if (buffered.some(([start, end]) => target >= start - tolerance && target <= end + tolerance)) return true;
  return target >= 0 && target <= ingestEdge - Math.min(liveEdgeMargin, Math.max(ingestEdge, 0) / 2);
}
