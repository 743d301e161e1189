import { useCallback, useEffect, useRef } from "react";
import {
  type ControlBody,
  type ControlResult,
  getPlaybackRecordChannel,
  type RecordSocket,
} from "../sync/playbackRecordChannel";
import { type PublisherPlayer, runPublisherPlaybackSync } from "./publisherPlaybackSync";

interface PublisherPlaybackSyncOptions {
  roomId: string | null;
  socket: RecordSocket | null;
  /** Null switches the sync off. Keep it stable: another player starts over from the room's current record. */
  player: PublisherPlayer | null;
}

/** Ties a publisher's player to its room for as long as there is a room, a socket and a player. */
export function usePublisherPlaybackSync({ roomId, socket, player }: PublisherPlaybackSyncOptions) {
  const running = useRef<{ ackNow(): void } | null>(null);

  useEffect(() => {
    if (!roomId || !socket || !player) return;
    const watch = new AbortController();
    running.current = runPublisherPlaybackSync(
      getPlaybackRecordChannel(socket),
      roomId,
      player,
      watch.signal,
    );
    return () => watch.abort();
  }, [roomId, socket, player]);

  const control = useCallback(
    async (command: ControlBody): Promise<ControlResult> =>
      socket && roomId ? getPlaybackRecordChannel(socket).control(roomId, command) : { sent: false },
    [roomId, socket],
  );
  const ackNow = useCallback(() => running.current?.ackNow(), []);
  return { control, ackNow };
}
