import { isFiniteNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { seekableEnd } from "../sync/bufferedRanges";
import { recordPositionAt } from "../sync/playbackRecord";
import { assetToElementTime, elementToAssetTime } from "../sync/timeMapping";
import type { PlaybackEngineState } from "./reducer/engineState";

/** The element's position in file time. */
export const filePositionOf = (element: HTMLMediaElement): number =>
  elementToAssetTime(element, element.currentTime);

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
  if (seek.kind === "in-flight") return assetToElementTime(offset, seek.target);
  return seek.kind === "none" && record ? assetToElementTime(offset, recordPositionAt(record, now)) : null;
}
