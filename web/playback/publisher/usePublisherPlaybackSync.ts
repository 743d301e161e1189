import { useCallback, useEffect, useRef } from "react";
import {
  type ControlBody,
  type ControlResult,
  getPlaybackRecordChannel,
} from "../sync/playbackRecordChannel";
import { type PublisherPlayer, runPublisherPlaybackSync } from "./publisherPlaybackSync";

/** Keep the functions stable: with another one, the player starts over from the room's current record. */
interface PublisherPlaybackSyncOptions extends PublisherPlayer {
  roomId: string | null;
  enabled: boolean;
}

/** Ties a publisher's player to its room. */
export function usePublisherPlaybackSync({
  roomId,
  enabled,
  pipe,
  isForSource,
  frameDuration,
  getLocal,
  apply,
  getReport,
  periodicAckMs,
}: PublisherPlaybackSyncOptions) {
  const running = useRef<{ ackNow(): void } | null>(null);

  useEffect(() => {
    if (!roomId || !enabled) return;
    const watch = new AbortController();
    const player = { pipe, isForSource, frameDuration, getLocal, apply, getReport, periodicAckMs };
    running.current = runPublisherPlaybackSync(getPlaybackRecordChannel(), roomId, player, watch.signal);
    return () => watch.abort();
  }, [roomId, enabled, pipe, isForSource, frameDuration, getLocal, apply, getReport, periodicAckMs]);

  const control = useCallback(
    async (command: ControlBody): Promise<ControlResult> =>
      roomId ? getPlaybackRecordChannel().control(roomId, command) : { sent: false },
    [roomId],
  );
  const ackNow = useCallback(() => running.current?.ackNow(), []);
  return { control, ackNow };
}
