import { errorMessage } from "../../lib/errorMessage";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { type ProgressiveSeek, SeekSupersededError } from "../../stores/progressiveSeek";
import { recordPositionAt } from "../sync/playbackRecord";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { serverNow } from "../sync/serverClock";
import { applyPlaybackAction } from "./applyPlaybackAction";
import { recordMatchesFilePath } from "./fileIdentity";
import type { PublisherPlayer } from "./publisherPlaybackSync";

export interface FedRoom {
  channel: PlaybackRecordChannel;
  roomId: string;
  /** The file that this page is uploading into the room. */
  assetId: string | null;
}

/**
 * Tells the room that the segments at a position exist now. Resolves with the service's reason for refusing, and
 * with the position to move the segmenter to when the room has gone elsewhere meanwhile.
 */
export async function reportProgressive(
  { channel, roomId, assetId }: FedRoom,
  assetPos: number,
  localPos: number,
): Promise<{ reason?: string; retryAt?: number }> {
  const held = channel.get(roomId);
  if (!held || !recordMatchesFilePath(held, assetId)) return {};
  const reason = (await channel.progressive(roomId, { assetPos, localPos })).ack?.reason;
  const record = channel.get(roomId);
  const isStale = reason === "stale_seek" && record !== null && !record.sealed;
  return { reason, retryAt: isStale ? recordPositionAt(record, serverNow()) : undefined };
}

export interface SegmenterPlayer extends PublisherPlayer {
  /** Uploads from a position on, and tells the room. Never fails. */
  moveTo(position: number | null): Promise<void>;
}

/** Follows the room with the upload's segmenter alone, on a page that cannot play the file itself. */
export function createSegmenterPlayer(room: FedRoom, seek: ProgressiveSeek): SegmenterPlayer {
  let applied: PlaybackRecord | undefined;
  let target: number | undefined;
  let seeks = 0;

  async function moveTo(position: number | null): Promise<void> {
    if (position === null || !Number.isFinite(position)) return;
    target = position;
    const number = ++seeks;
    try {
      const { localPosition } = await seek(position);
      if (number !== seeks) return;
      const { retryAt } = await reportProgressive(room, position, localPosition);
      if (retryAt !== undefined && number === seeks) await moveTo(retryAt);
    } catch (error) {
      if (!(error instanceof SeekSupersededError)) {
        console.warn("[segmenter-record] seek failed:", errorMessage(error));
      }
    }
  }

  // Not awaited: a newer seek must be able to replace one whose segments are still on their way.
  const move = (position: number | null) => void moveTo(position);

  return {
    pipe: "hls",
    moveTo,
    isForSource: (record) => recordMatchesFilePath(record, room.assetId),
    getLocal: () => ({
      isPlaying: applied?.state === "playing",
      currentTime: applied ? recordPositionAt(applied, serverNow()) : 0,
      loop: false,
    }),
    apply(action, record) {
      applied = record;
      if (record.state === "ended" || record.state === "stalled") return;
      return applyPlaybackAction({ play: move, pause: move, seek: move, setLoop: () => {} }, action, record);
    },
    getReport: () => ({ reportedPos: target }),
  };
}
