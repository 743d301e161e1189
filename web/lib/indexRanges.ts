/** Writes indices as a range list such as "0-3,7". Anything but non-negative integers is dropped. */
export function encodeIndexRanges(indices: Iterable<number>): string {
  const sorted = [...new Set(indices)]
    .filter((one) => Number.isInteger(one) && one >= 0)
    .sort((a, b) => a - b);
  const runs: [first: number, last: number][] = [];
  for (const index of sorted) {
    const run = runs.at(-1);
    if (run && run[1] === index - 1) run[1] = index;
    else runs.push([index, index]);
  }
  return runs.map(([first, last]) => (first === last ? `${first}` : `${first}-${last}`)).join(",");
}

/** Reads a range list. Malformed parts and indices from `limit` on are skipped. */
export function decodeIndexRanges(text: string, limit = Number.POSITIVE_INFINITY): number[] {
  return text.split(",").flatMap((part) => {
    const match = /^(\d+)(?:-(\d+))?$/.exec(part.trim());
    if (!match) return [];
    const first = Number(match[1]);
    const last = Math.min(Number(match[2] ?? first), limit - 1);
    return Array.from({ length: Math.max(0, last - first + 1) }, (_, offset) => first + offset);
  });
}
