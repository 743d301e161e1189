import { useMemo } from "react";
import { applyPlaybackAction } from "../../../playback/publisher/applyPlaybackAction";
import { recordMatchesFilePath } from "../../../playback/publisher/fileIdentity";
import type { PublisherPlayer } from "../../../playback/publisher/publisherPlaybackSync";
import {
  createSegmenterPlayer,
  type FedRoom,
  reportProgressive,
} from "../../../playback/publisher/segmenterPlayer";
import { usePublisherPlaybackSync } from "../../../playback/publisher/usePublisherPlaybackSync";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { exceedsSyncTolerance } from "../../../playback/sync/reconcilePlaybackRecord";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { useCurrentSocket } from "../../../realtime/useCurrentSocket";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import type { ProgressiveSeek } from "../../../stores/progressiveSeek";
import { useAtomValue } from "../../../stores/sharedStore";
import type { BufferedPreview } from "./BufferedPreview";

/** A play or pause this far from the preview's position becomes a seek. */
const JUMP_SECONDS = 1;
/** A record's progressive anchor this close to the preview's last report is the echo of that report. */
const OWN_REPORT_SECONDS = 0.05;

interface BufferedSyncOptions {
  /** The file that is being presented; null switches the sync off. */
  assetId: string | null;
  /** Null for a file that the console cannot play, such as a protected one. */
  preview: BufferedPreview | null;
  segmenter: ProgressiveSeek | null;
}

/**
 * While a buffered file is presented, its hidden preview plays in step with the room. That is how the upload
 * learns of the room's seeks, and the room of the segments that were uploaded for them.
 */
export function useBufferedPreviewPlaybackSync({ assetId, preview, segmenter }: BufferedSyncOptions): void {
  const socket = useCurrentSocket();
  const roomId = useAtomValue(publisherRoomIdAtom);
  const seekWithoutPreview = preview ? null : segmenter;
  const player = useMemo(() => {
    if (!socket || !roomId || !assetId) return null;
    const room = { channel: getPlaybackRecordChannel(socket), roomId, assetId };
    if (preview) return createPreviewPlayer(room, preview);
    return seekWithoutPreview && createSegmenterPlayer(room, seekWithoutPreview);
  }, [socket, roomId, assetId, preview, seekWithoutPreview]);
  usePublisherPlaybackSync({ roomId, socket, player });
}

function createPreviewPlayer(room: FedRoom, preview: BufferedPreview): PublisherPlayer {
  let issuedSeekId: PlaybackRecord["seekId"];
  let reportedPos: number | undefined;

  async function emitProgressive(assetPos: number, localPos: number): Promise<void> {
    reportedPos = assetPos;
    const { reason, retryAt } = await reportProgressive(room, assetPos, localPos);
    if (!reason || reportedPos !== assetPos) return;
    reportedPos = undefined;
    if (retryAt !== undefined) remoteSeek(retryAt, preview.isPlaying);
  }

  function remoteSeek(position: number, playing: boolean): void {
    void preview.seek(position, playing, (localPos) => void emitProgressive(position, localPos));
  }

  /** The record only reflects a seek that the preview has made, or is making. Following it would seek for ever. */
  function isOwnSeek({ sealed, seekId, progressive, anchorAuto, state }: PlaybackRecord): boolean {
    if (!preview.context.segmenter || sealed || seekId !== issuedSeekId) return false;
    const isEcho =
      reportedPos !== undefined &&
      progressive != null &&
      Math.abs(progressive.assetPos - reportedPos) <= OWN_REPORT_SECONDS;
    if (isEcho) reportedPos = undefined;
    // A pause names a frame, and keeps the id of the seek before it.
    return state !== "paused" && (preview.isSeekTransitioning || isEcho || anchorAuto === true);
  }

  preview.onRestart = (localPos) => void emitProgressive(0, localPos);
  return {
    pipe: "hls",
    isForSource: (record) => recordMatchesFilePath(record, room.assetId),
    getLocal: () => ({
      isPlaying: preview.isPlaying,
      currentTime: preview.displayTime,
      loop: preview.video.loop,
    }),
    getReport: () => ({ reportedPos: preview.displayTime }),
    apply(action, record) {
      const isSkipped = isOwnSeek(record);
      const seek = (position: number, playing: boolean) => {
        if (isSkipped) return preview.setPlaying(playing);
        issuedSeekId = record.seekId;
        remoteSeek(position, playing);
      };
      const follow = (position: number | null, playing: boolean) => {
        const distance = position === null ? 0 : Math.abs(position - preview.displayTime);
        if (position !== null && distance > JUMP_SECONDS) return seek(position, playing);
        const isOff =
          position !== null && !preview.isMoving && exceedsSyncTolerance("hls-remote", distance, playing);
        if (isOff) preview.moveElement(position, playing);
        else preview.setPlaying(playing);
      };
      return applyPlaybackAction(
        {
          setLoop: (loop) => preview.setLoop(loop),
          play: (position) => follow(position, true),
          pause: (position) => follow(position, false),
          // A frame step stays within what the room has: it must not restart the upload's sweep.
          seek: (position, playing) =>
            record.seekId === issuedSeekId ? follow(position, playing) : seek(position, playing),
        },
        action,
        record,
      );
    },
  };
}
