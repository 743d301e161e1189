/** How long to wait after this many failures in a row. Each wait is twice the one before, up to `longestMs`. */
export const backoffMs = (failures: number, firstMs: number, longestMs = Infinity): number =>
  Math.min(longestMs, firstMs * 2 ** (failures - 1));
