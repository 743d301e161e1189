import { isPositiveNumber } from "../../lib/numbers";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

const LEAST_OFFSET_SECONDS = 0.001;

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
