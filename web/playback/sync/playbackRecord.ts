import { streamNameFromFile } from "../../lib/fileNames";
import type { PlaybackRecord } from "../../realtime/events/playback";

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

/** In seconds of the file. A time before the anchor gives a position before it. */
export function recordPositionAt(record: PlaybackRecord, serverMs: number): number {
  const { kind, state, anchorPos, anchorServerMs, rate, loop } = record;
  if (kind !== "file" || state !== "playing") return anchorPos;
  const duration = record.duration ?? 0;
  const position = anchorPos + (rate * (serverMs - anchorServerMs)) / 1000;
  if (loop && duration > 0) return position - Math.floor(position / duration) * duration;
  const available = Math.min(position, availabilityCap(record) ?? position);
  return duration > 0 ? Math.min(available, duration) : available;
}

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
