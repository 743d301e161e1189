export const ENDLIST = "#EXT-X-ENDLIST";
const MISSING_INDICES_SHOWN = 6;

export interface ChannelSegment {
  filename: string;
  seconds: number;
  /** Another encoder made it than the segment before. */
  isDiscontinuous?: boolean;
}

export const programDateTime = (anchorMs: number, offsetSeconds: number) =>
  `#EXT-X-PROGRAM-DATE-TIME:${new Date(anchorMs + Math.round(offsetSeconds * 1000)).toISOString()}`;

/** Gives each segment the time at which it begins. */
export function stampProgramDateTimes(entries: readonly ChannelSegment[], anchorMs: number) {
  let start = 0;
  return entries.map((entry) => {
    const stamped = { ...entry, dateTime: programDateTime(anchorMs, start) };
    start += entry.seconds;
    return stamped;
  });
}

/**
 * Builds the EVENT playlist of the first `count` segments. The target duration covers all of them and `longestSec`,
 * because it may not change while the playlist grows.
 */
export function buildVariantPlaylist(
  segments: readonly ChannelSegment[],
  anchorMs: number,
  { count = segments.length, isFinal = false, longestSec = 1 } = {},
): string {
  const longest = segments.reduce((most, { seconds }) => Math.max(most, seconds), longestSec);
  const lines = [
    "#EXTM3U",
    "#EXT-X-VERSION:3",
    "#EXT-X-PLAYLIST-TYPE:EVENT",
    `#EXT-X-TARGETDURATION:${Math.ceil(longest)}`,
    "#EXT-X-MEDIA-SEQUENCE:0",
  ];
  for (const entry of stampProgramDateTimes(segments.slice(0, count), anchorMs)) {
    if (entry.isDiscontinuous) lines.push("#EXT-X-DISCONTINUITY");
    lines.push(entry.dateTime, `#EXTINF:${entry.seconds.toFixed(6)},`, entry.filename);
  }
  return [...lines, ...(isFinal ? [ENDLIST] : []), ""].join("\n");
}

export const extinfDurations = (playlist: string) =>
  [...playlist.matchAll(/^#EXTINF:([\d.]+)/gm)].map(([, seconds]) => Number(seconds));

/** How many segments from the first on were accepted without a gap. No playlist may list more. */
export function leadingRun(accepted: ReadonlySet<number>): number {
  let count = 0;
  while (accepted.has(count)) count++;
  return count;
}

/** Throws unless all `count` segments were accepted. `failures` holds the reasons that are known, by index. */
export function assertNoHole(
  accepted: ReadonlySet<number>,
  count: number,
  failures: ReadonlyMap<number, string> = new Map(),
): void {
  const missing = [...Array(count).keys()].filter((index) => !accepted.has(index));
  if (missing.length === 0) return;
  const more = missing.length > MISSING_INDICES_SHOWN ? ", …" : "";
  const reasons = [...failures].slice(0, 3).map(([index, message]) => `seg${index}: ${message}`);
  throw new Error(
    `${missing.length} segment(s) never reached MediaPackage (${missing.slice(0, MISSING_INDICES_SHOWN).join(", ")}${more}) — refusing to finalize a playlist with a hole in it.${reasons.length > 0 ? ` First failures — ${reasons.join("; ")}` : ""}`,
  );
}
