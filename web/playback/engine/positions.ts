import { isFiniteNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { isBufferedAt, seekableEnd } from "../sync/bufferedRanges";
import { recordPositionAt } from "../sync/playbackRecord";
import { elementToAssetTime, getMediaOffset } from "../sync/timeMapping";
import { fileToPlayerTime, type PlaybackEngineState, playerToFileTime } from "./reducer/engineState";

/** Without seek ids, a progressive report this close to the anchor belongs to the record's seek. */
const REPORT_MATCH_SECONDS = 0.5;
const BUFFERED_MARGIN_SECONDS = 0.25;

export const elementToFileTime = (state: PlaybackEngineState, elementTime: number, offset: number): number =>
  playerToFileTime(state, elementToAssetTime(offset, elementTime));

/** The element's position in file time. */
export const filePositionOf = (state: PlaybackEngineState, element: HTMLMediaElement): number =>
  elementToFileTime(state, element.currentTime, getMediaOffset(element));

/** The file time up to which this player could play right now; null when nothing limits it. */
export function reachableEndOf(
  state: PlaybackEngineState,
  element: HTMLMediaElement,
  record: PlaybackRecord | null,
): number | null {
  const seekable = seekableEnd(element);
  const playlistEnd = seekable && elementToFileTime(state, seekable, getMediaOffset(element));
  const ends = [record?.availableUntil, playlistEnd].filter(isFiniteNumber);
  return ends.length > 0 ? Math.min(...ends) : null;
}

/** The element time that the element should show; null while a seek waits for something. */
export function expectedPlayerPosition(
  state: PlaybackEngineState,
  record: PlaybackRecord | null,
  now: number,
  offset: number,
): number | null {
  const { seek } = state;
  if (seek.kind === "in-flight") return fileToPlayerTime(state, seek.target, offset);
  return seek.kind === "none" && record
    ? fileToPlayerTime(state, recordPositionAt(record, now), offset)
    : null;
}

/** Where the presenter's playlist of a growing file holds `fileTime`, once it has reported the current seek. */
export function progressiveLocalPosition(record: PlaybackRecord, fileTime: number): number | null {
  const { progressive: report, sealed, seekId, anchorPos } = record;
  if (!report || sealed || !(fileTime >= report.assetPos)) return null;
  const isCurrent =
    report.seekId && seekId
      ? report.seekId === seekId
      : Math.abs(report.assetPos - anchorPos) <= REPORT_MATCH_SECONDS;
  return isCurrent ? report.localPos + fileTime - report.assetPos : null;
}

export const isBufferedLocally = (state: PlaybackEngineState, element: HTMLMediaElement, fileTime: number) =>
  isBufferedAt(element, fileToPlayerTime(state, fileTime, getMediaOffset(element)), BUFFERED_MARGIN_SECONDS);
