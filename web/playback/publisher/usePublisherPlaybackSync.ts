import { useCallback, useEffect, useRef } from "react";
import {
  type ControlBody,
  type ControlResult,
  getPlaybackRecordChannel,
} from "../sync/playbackRecordChannel";
import { type PublisherPlayer, runPublisherPlaybackSync } from "./publisherPlaybackSync";

interface PublisherPlaybackSyncOptions {
  roomId: string | null;
  /** Null switches the sync off. Keep it stable: another player starts over from the room's current record. */
  player: PublisherPlayer | null;
}

/** Ties a publisher's player to its room for as long as there is a room and a player. */
export function usePublisherPlaybackSync({ roomId, player }: PublisherPlaybackSyncOptions) {
  const running = useRef<{ ackNow(): void } | null>(null);

  useEffect(() => {
    if (!roomId || !player) return;
    const watch = new AbortController();
    running.current = runPublisherPlaybackSync(getPlaybackRecordChannel(), roomId, player, watch.signal);
    return () => watch.abort();
  }, [roomId, player]);

  const control = useCallback(
    async (command: ControlBody): Promise<ControlResult> =>
      roomId ? getPlaybackRecordChannel().control(roomId, command) : { sent: false },
    [roomId],
  );
  const ackNow = useCallback(() => running.current?.ackNow(), []);
  return { control, ackNow };
}
