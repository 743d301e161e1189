export interface UploadPlan {
  segmentDurations: number[];
  firstStartTime: number;
  pdtAnchorEpochMs: number;
}

/**
 * Builds "stream.m3u8". Every planned segment is listed, missing ones as gaps, so that a second of the
 * playlist is the same second of the file however the upload jumps.
 */
export function buildMediaPlaylist(plan: UploadPlan, present: ReadonlySet<number>): string {
  const { segmentDurations } = plan;
  const lines = [
    "#EXTM3U",
    "#EXT-X-VERSION:7",
    `#EXT-X-TARGETDURATION:${Math.ceil(segmentDurations.reduce((a, b) => Math.max(a, b), 1))}`,
    "#EXT-X-MEDIA-SEQUENCE:0",
    "#EXT-X-PLAYLIST-TYPE:EVENT",
    '#EXT-X-MAP:URI="init.mp4"',
  ];
  let start = plan.firstStartTime;
  for (const [index, duration] of segmentDurations.entries()) {
    lines.push(`#EXT-X-PROGRAM-DATE-TIME:${new Date(plan.pdtAnchorEpochMs + start * 1000).toISOString()}`);
    if (!present.has(index)) lines.push("#EXT-X-GAP");
    lines.push(`#EXTINF:${duration.toFixed(6)},`, `segment_${index}.m4s`);
    start += duration;
  }
  if (segmentDurations.every((_, index) => present.has(index))) lines.push("#EXT-X-ENDLIST");
  return `${lines.join("\n")}\n`;
}

/** Returns the second at which the first gap from segment `anchor` on begins, or the file's end. */
export function availableUntil(plan: UploadPlan, present: ReadonlySet<number>, anchor: number): number {
  let end = anchor;
  while (present.has(end)) end += 1;
  return plan.segmentDurations.slice(0, end).reduce((sum, duration) => sum + duration, plan.firstStartTime);
}
