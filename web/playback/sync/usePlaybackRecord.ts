import { useCallback, useEffect, useSyncExternalStore } from "react";
import { recordPositionAt } from "./playbackRecord";
import { getPlaybackRecordChannel, type RecordSocket } from "./playbackRecordChannel";
import { serverNow } from "./serverClock";

/** Watches a room's record while the component is mounted, and re-renders when it changes. */
export function usePlaybackRecord(roomId: string | null | undefined, socket: RecordSocket | null) {
  const channel = socket && getPlaybackRecordChannel(socket);
  const store = channel && roomId ? channel.store(roomId) : null;

  useEffect(() => (roomId ? channel?.watch(roomId) : undefined), [channel, roomId]);

  const subscribe = useCallback(
    (onChange: () => void) => store?.subscribe(onChange, onChange) ?? (() => {}),
    [store],
  );
  const record = useSyncExternalStore(subscribe, () => store?.get() ?? null);
  const positionAt = useCallback(
    (serverMs = serverNow()) => record && recordPositionAt(record, serverMs),
    [record],
  );
  return { active: store !== null, record, positionAt, channel };
}
