import { isPositiveNumber } from "../../lib/numbers";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

/** How a player's own time relates to the time of the file. All in seconds. */
export type TimeMapping =
  | { kind: "identity" }
  /** The player holds a part of a file that is still being uploaded: its `localPos` shows `seekTime`. */
  | { kind: "local-playlist"; seekTime: number; localPos: number }
  | { kind: "offset"; offset: number };

export interface ProgressiveAnchor {
  seekTime: number;
  localPos: number;
}

const LEAST_OFFSET_SECONDS = 0.001;

export const localPlaylistMapping = (seekTime: number, localPos: number): TimeMapping => ({
  kind: "local-playlist",
  seekTime,
  localPos,
});

function aheadOfPlayer(mapping: TimeMapping | null | undefined): number {
  if (!mapping || mapping.kind === "identity") return 0;
  return mapping.kind === "offset" ? mapping.offset : mapping.seekTime - mapping.localPos;
}

export const toAssetTime = (mapping: TimeMapping | null | undefined, localTime: number): number =>
  localTime + aheadOfPlayer(mapping);

export const toLocalTime = (mapping: TimeMapping | null | undefined, assetTime: number): number =>
  assetTime - aheadOfPlayer(mapping);

export const hasLocalOffset = (anchor: ProgressiveAnchor | null | undefined): boolean =>
  anchor != null && Math.abs(anchor.seekTime - anchor.localPos) >= LEAST_OFFSET_SECONDS;

// ---- a media element whose first fragment does not start at 0

/** By how many seconds the element's time runs ahead of the file's. */
export function getMediaOffset(element: HTMLElement): number {
  const offset = Number(element.dataset?.mediaOffset ?? 0);
  return Number.isFinite(offset) ? offset : 0;
}

export function setMediaOffset(element: HTMLElement, offset: number | null): void {
  const previous = getMediaOffset(element);
  if (!element.dataset || Math.abs((offset ?? 0) - previous) < LEAST_OFFSET_SECONDS) return;
  if (offset) element.dataset.mediaOffset = String(offset);
  else delete element.dataset.mediaOffset;
  element.dispatchEvent(new CustomEvent("mediaoffsetchange", { detail: { previous } }));
}

const offsetOf = (source: HTMLElement | number) =>
  typeof source === "number" ? source : getMediaOffset(source);

export function elementToAssetTime(source: HTMLElement | number, elementTime: number): number {
  const offset = offsetOf(source);
  return offset ? Math.max(0, elementTime - offset) : elementTime;
}

export const assetToElementTime = (source: HTMLElement | number, assetTime: number): number =>
  assetTime + offsetOf(source);

export const elementDurationInAssetTime = (element: HTMLMediaElement): number =>
  elementToAssetTime(element, element.duration);

/**
 * Stores a playlist's frame rate on the element that plays it. Playlists round to thousandths, and with 23.976 in place
 * of 24000/1001, frames would be taken for their neighbours after seven minutes.
 */
export function storeDeclaredFrameRate(element: HTMLElement, levels: readonly { frameRate: number }[]): void {
  const declared = levels.find(({ frameRate }) => frameRate > 0)?.frameRate;
  if (declared) element.dataset.frameRate = String(normalizeFps(declared));
  else delete element.dataset.frameRate;
}

/** The frame rate that the playlist declares, which the player stores on the element. */
export function declaredFrameRate(element: HTMLElement): number | null {
  const fps = Number(element.dataset?.frameRate);
  return isPositiveNumber(fps) ? fps : null;
}
