import { useCallback, useEffect, useSyncExternalStore } from "react";
import { getPlaybackRecordChannel } from "./playbackRecordChannel";
import { serverNow } from "./serverClock";

/** Follows a room's playback record while mounted. */
export function usePlaybackRecord(roomId: string | null) {
  const channel = getPlaybackRecordChannel();
  const store = roomId ? channel.store(roomId) : null;
  useEffect(() => (roomId ? channel.watch(roomId) : undefined), [channel, roomId]);
  const subscribe = useCallback(
    (onChange: () => void) => store?.subscribe(onChange, onChange) ?? (() => {}),
    [store],
  );
  const record = useSyncExternalStore(subscribe, () => store?.get() ?? null);
  const positionAt = useCallback((serverMs = serverNow()) => store?.positionAt(serverMs) ?? null, [store]);
  return { active: store !== null, record, positionAt, channel };
}
