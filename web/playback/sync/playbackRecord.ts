import { streamNameFromFile } from "../../lib/fileNames";
import { isPositiveNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { isShortFilm } from "./shortFilm";

export const PLAYBACK_PROTOCOL_VERSION = 1;
export const PLAYBACK_COMMAND_EVENT = "playback-command";
export const PLAYBACK_RECORD_EVENT = "playback-record";
export const PLAYBACK_RECORD_REMOVED_EVENT = "playback-record-removed";

/** A file that is still being uploaded is not played past the part that exists. */
export function availabilityCap(
  record: Pick<PlaybackRecord, "sealed" | "loop" | "availableUntil" | "anchorPos">,
): number | null {
  const { sealed, loop, availableUntil, anchorPos } = record;
  if (sealed || loop || typeof availableUntil !== "number" || !Number.isFinite(availableUntil)) return null;
  return anchorPos > availableUntil ? null : availableUntil;
}

/**
 * No browser goes from a film's end to its start without a gap: Chrome takes some 75 ms, Firefox 190 ms. Each round of a
 * short film gives all of them this time, or each would fall behind the others by its own gap, round after round.
 */
export const ROUND_REST_SECONDS = 0.3;
/** Whoever presses Play starts ahead of the record. */
const LONGEST_LEAD_SECONDS = 1;

export const roundRestOf = ({ pipe, duration }: PlaybackRecord): number =>
  pipe === "hls" && isShortFilm(duration) ? ROUND_REST_SECONDS : 0;

/** In seconds since the start of the file, or of its current round. */
function reachedAt(record: PlaybackRecord, serverMs: number, restSeconds: number): number {
  const { anchorPos, anchorServerMs, rate, loop, duration } = record;
  const position = anchorPos + (rate * (serverMs - anchorServerMs)) / 1000;
  const round = (duration ?? 0) + restSeconds;
  return loop && duration ? position - Math.floor(position / round) * round : position;
}

/**
 * Where viewers are, in seconds of the file; between two rounds on the first frame. A time before the anchor gives a
 * position before it.
 */
export const recordPositionAt = (record: PlaybackRecord, serverMs: number): number =>
  positionAt(record, serverMs, roundRestOf(record));

/** Where the service takes them to be: it knows of no rest between the rounds of a loop. */
export const servicePositionAt = (record: PlaybackRecord, serverMs: number): number =>
  positionAt(record, serverMs, 0);

function positionAt(record: PlaybackRecord, serverMs: number, restSeconds: number): number {
  const { kind, state, anchorPos, loop } = record;
  if (kind !== "file" || state !== "playing") return anchorPos;
  const duration = record.duration ?? 0;
  const position = reachedAt(record, serverMs, restSeconds);
  if (loop && duration > 0) return position < duration ? position : 0;
  const available = Math.min(position, availabilityCap(record) ?? position);
  return duration > 0 ? Math.min(available, duration) : available;
}

/** How long a player that has come to the end rests before the next round. One that is late goes on at once. */
export function roundRestMs(record: PlaybackRecord | null, serverMs: number): number {
  const restSeconds = record?.loop && record.state === "playing" ? roundRestOf(record) : 0;
  if (!record?.duration || restSeconds === 0) return 0;
  const left = record.duration + restSeconds - reachedAt(record, serverMs, restSeconds);
  const isLate = left > restSeconds + Math.min(LONGEST_LEAD_SECONDS, record.duration / 2);
  return isLate ? 0 : left * 1000;
}

/** One frame of a film, or a few of a fast one: too little to see it move. */
const LAST_FRAME_SECONDS = 0.045;

/** The room would come to the end as soon as it plays. */
export const restsOnLastFrame = ({
  state,
  loop,
  sealed,
  pipe,
  duration,
  anchorPos,
}: PlaybackRecord): boolean =>
  state === "paused" &&
  !loop &&
  (sealed || pipe === "webrtc") &&
  isPositiveNumber(duration) &&
  anchorPos >= duration - LAST_FRAME_SECONDS;

type RecordOrder = Pick<PlaybackRecord, "epoch" | "version">;

export function isNewerRecord(record: RecordOrder, held: RecordOrder | null | undefined): boolean {
  if (!held) return true;
  return record.epoch === held.epoch ? record.version > held.version : record.epoch > held.epoch;
}

export const isHlsFileRecord = (record: PlaybackRecord): boolean =>
  record.kind === "file" && record.pipe === "hls";

/** The record names its file by stream name, the client by asset id. */
export function isRecordForPlayerAsset(
  record: PlaybackRecord,
  client: { getDAMStreamData(): { assetId?: string } },
): boolean {
  const { assetId } = client.getDAMStreamData();
  return isHlsFileRecord(record) && assetId !== undefined && record.assetId === streamNameFromFile(assetId);
}
