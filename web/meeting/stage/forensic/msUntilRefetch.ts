import type { ForensicWatermark } from "../../../api/types";

export const RETRY_MS = 30_000;
/** Timers forget times above 24 days. */
export const LONGEST_WAIT_MS = 24 * 60 * 60 * 1000;

/** A time that is over already, as on a computer whose clock is ahead, must not have the page ask all the time. */
export function msUntilRefetch(expiresAt: ForensicWatermark["expiresAt"], now: number): number {
  const leftMs = new Date(expiresAt ?? Number.NaN).getTime() - now;
  if (Number.isNaN(leftMs)) return LONGEST_WAIT_MS;
  return leftMs > 0 ? Math.min(leftMs, LONGEST_WAIT_MS) : RETRY_MS;
}
