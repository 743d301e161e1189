function parse(version: string): { core: number[]; tag: string | undefined } {
  const [core = "", tag] = version.trim().replace(/^v/i, "").split("-");
  return { core: core.split(".").map((part) => Number.parseInt(part, 10) || 0), tag };
}

/** Positive when `a` is newer, negative when it is older. A pre-release is older than its release. */
export function compareSemver(a: string, b: string): number {
  const [left, right] = [parse(a), parse(b)];
  for (let index = 0; index < Math.max(left.core.length, right.core.length); index++) {
    const difference = (left.core[index] ?? 0) - (right.core[index] ?? 0);
    if (difference !== 0) return difference;
  }
  if (left.tag === right.tag) return 0;
  if (left.tag === undefined) return 1;
  if (right.tag === undefined) return -1;
  return left.tag.localeCompare(right.tag, "en", { numeric: true });
}
