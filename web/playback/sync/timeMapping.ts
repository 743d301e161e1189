import { isPositiveNumber } from "../../lib/numbers";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

/** How a player's own time relates to the time of the file. All in seconds. */
export type TimeMapping =
  | { kind: "identity" }
  /** The player holds a part of the file: its `localPos` shows `seekTime`. */
  | { kind: "local-playlist"; seekTime: number; localPos: number }
  /** The file's time is the player's plus this. */
  | { kind: "offset"; offset: number };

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

/** @public */
export const hasLocalOffset = (anchor: { seekTime: number; localPos: number } | null | undefined): boolean =>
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

const mappingOf = (source: HTMLElement | number): TimeMapping => {
  const offset = typeof source === "number" ? source : getMediaOffset(source);
  return offset ? { kind: "offset", offset: -offset } : { kind: "identity" };
};

export function elementToAssetTime(source: HTMLElement | number, elementTime: number): number {
  const mapping = mappingOf(source);
  const assetTime = toAssetTime(mapping, elementTime);
  return mapping.kind === "identity" ? assetTime : Math.max(0, assetTime);
}

export const assetToElementTime = (source: HTMLElement | number, assetTime: number): number =>
  toLocalTime(mappingOf(source), assetTime);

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
