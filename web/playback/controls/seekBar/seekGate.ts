import type { TimeRange } from "../../sync/bufferedRanges";

/** In seconds. */
const LIVE_EDGE_MARGIN = 15;
const TOLERANCE = 0.75;

interface SeekGate {
  target: number;
  /** Only a file that is still being ingested is gated. */
  seekGated: boolean;
  buffered: readonly TimeRange[];
  ingestEdge: number;
}

/** Keeps seeks away from the edge of an ingest, where the segments may not be served yet. */
export function isSeekAllowed({ target, seekGated, buffered, ingestEdge }: SeekGate): boolean {
  if (!seekGated || buffered.length === 0) return true;
  if (buffered.some(([start, end]) => target >= start - TOLERANCE && target <= end + TOLERANCE)) return true;
  return target >= 0 && target <= ingestEdge - Math.min(LIVE_EDGE_MARGIN, Math.max(ingestEdge, 0) / 2);
}
