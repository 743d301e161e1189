/** Ties the element's time to the file's after a seek in a file that is still being uploaded. In seconds. */
export interface PreviewSeekAnchor {
  seekTime: number;
  /** The element's time at `seekTime`. */
  videoTimeAtResolve: number;
}

const shiftOf = (anchor: PreviewSeekAnchor | null) =>
  anchor ? anchor.seekTime - anchor.videoTimeAtResolve : 0;

const anchorLocalToAsset = (anchor: PreviewSeekAnchor | null, time: number): number =>
  Math.max(0, time + shiftOf(anchor));

export const anchorAssetToLocal = (anchor: PreviewSeekAnchor | null, time: number): number =>
  Math.max(0, time - shiftOf(anchor));

/** The file time to show. An element that has wrapped around to its start has left the anchor behind. */
export function progressiveDisplayTime(
  anchor: PreviewSeekAnchor | null,
  time: number,
  duration: number,
): { displayTime: number; clearAnchor: boolean } {
  if (!anchor) return { displayTime: time, clearAnchor: false };
  const shifted = time + shiftOf(anchor);
  if (shifted < 0 || (time < 1 && anchor.videoTimeAtResolve > 5))
    return { displayTime: time, clearAnchor: true };
  const displayTime = anchorLocalToAsset(anchor, time);
  return { displayTime: Math.min(displayTime, duration || displayTime), clearAnchor: false };
}
