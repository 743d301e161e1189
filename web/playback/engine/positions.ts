import { isFiniteNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { isBufferedAt, seekableEnd } from "../sync/bufferedRanges";
import { recordPositionAt } from "../sync/playbackRecord";
import { assetToElementTime, elementToAssetTime, getMediaOffset } from "../sync/timeMapping";
import type { PlaybackEngineState } from "./reducer/engineState";

/** With less than this after a position, the element would stall there at once. */
const PLAYABLE_SECONDS = 0.25;

const elementToFileTime = (elementTime: number, offset: number): number =>
  elementToAssetTime(offset, elementTime);

const fileToPlayerTime = (fileTime: number, offset = 0): number => assetToElementTime(offset, fileTime);

/** The element's position in file time. */
export const filePositionOf = (element: HTMLMediaElement): number =>
  elementToFileTime(element.currentTime, getMediaOffset(element));

/**
 * The element could play from this file time at once.
 * @public
 */
export const isBufferedLocally = (element: HTMLMediaElement, fileTime: number): boolean =>
  isBufferedAt(element, fileToPlayerTime(fileTime, getMediaOffset(element)), PLAYABLE_SECONDS);

/** The file time up to which this player could play right now; null when nothing limits it. */
export function reachableEndOf(element: HTMLMediaElement, record: PlaybackRecord | null): number | null {
  const seekable = seekableEnd(element);
  const playlistEnd = seekable && elementToAssetTime(element, seekable);
  const ends = [record?.availableUntil, playlistEnd].filter(isFiniteNumber);
  return ends.length > 0 ? Math.min(...ends) : null;
}

/** The element time that the element should show; null while a seek waits for something. */
export function expectedPlayerPosition(
  { seek }: PlaybackEngineState,
  record: PlaybackRecord | null,
  now: number,
  offset: number,
): number | null {
  if (seek.kind === "in-flight") return fileToPlayerTime(seek.target, offset);
  return seek.kind === "none" && record ? fileToPlayerTime(recordPositionAt(record, now), offset) : null;
}
