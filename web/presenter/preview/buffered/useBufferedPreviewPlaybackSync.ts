import { useMemo } from "react";
import { applyPlaybackAction } from "../../../playback/publisher/applyPlaybackAction";
import { recordMatchesFilePath } from "../../../playback/publisher/fileIdentity";
import type { PublisherPlayer } from "../../../playback/publisher/publisherPlaybackSync";
import { usePublisherPlaybackSync } from "../../../playback/publisher/usePublisherPlaybackSync";
import { exceedsSyncTolerance } from "../../../playback/sync/reconcilePlaybackRecord";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { useAtomValue } from "../../../stores/sharedStore";
import type { BufferedPreview } from "./BufferedPreview";

interface BufferedSyncOptions {
  /** The file that is being presented; null switches the sync off. */
  assetId: string | null;
  /** Null for a file that the console cannot play, such as a protected one. */
  preview: BufferedPreview | null;
}

/** While a buffered file is presented, its hidden preview plays in step with the room, and goes on there after a loss. */
export function useBufferedPreviewPlaybackSync({ assetId, preview }: BufferedSyncOptions): void {
  const roomId = useAtomValue(publisherRoomIdAtom);
  const player = useMemo(
    () => (assetId && preview ? createPreviewPlayer(assetId, preview) : null),
    [assetId, preview],
  );
  usePublisherPlaybackSync({ roomId, player });
}

function createPreviewPlayer(assetId: string, preview: BufferedPreview): PublisherPlayer {
  const follow = (position: number | null, playing: boolean) => {
    const distance = position === null ? 0 : Math.abs(position - preview.displayTime);
    if (position !== null && exceedsSyncTolerance("hls-remote", distance, playing))
      preview.seek(position, playing);
    else preview.setPlaying(playing);
  };
  return {
    pipe: "hls",
    isForSource: (record) => recordMatchesFilePath(record, assetId),
    getLocal: () => ({
      isPlaying: preview.isPlaying,
      currentTime: preview.displayTime,
      loop: preview.video.loop,
    }),
    getReport: () => ({ reportedPos: preview.displayTime }),
    apply: (action, record) =>
      applyPlaybackAction(
        {
          setLoop: (loop) => preview.setLoop(loop),
          play: (position) => follow(position, true),
          pause: (position) => follow(position, false),
          seek: follow,
        },
        action,
        record,
      ),
  };
}
