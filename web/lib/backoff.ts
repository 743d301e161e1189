/** How long to wait after this many failures in a row. Each wait is twice the one before, up to `longestMs`. */
export const backoffMs = (failures: number, firstMs: number, longestMs = Infinity): number =>
  Math.min(longestMs, firstMs * 2 ** (failures - 1));

/** Keeps pages that have lost the same server together from coming back in step. `random` is between 0 and 1. */
export const spreadMs = (waitMs: number, random: number): number => waitMs * (0.75 + random / 2);
