import { useEffect } from "react";
import { activeRoomIdAtom, roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { onRoomEvent } from "../streams/roomEvents";
import { streamsAtom } from "../streams/streamsState";

type Watch = (roomId: string, displayName?: string) => Promise<unknown>;

/**
 * Asks again for the rooms whose tiles show a still, once the event channel is back: their text watermarks may have
 * changed during the interruption. The room on the stage is asked for by its own connection.
 */
export function followStillWatermarks(watch: Watch, displayName: string | undefined): () => void {
  const following = new AbortController();
  onRoomEvent("channel-restored", following.signal, () => {
    const stills = sharedStore.get(roomThumbnailsAtom);
    const activeRoomId = sharedStore.get(activeRoomIdAtom);
    for (const { roomId } of sharedStore.get(streamsAtom)) {
      // A refusal also comes as an event.
      if (roomId in stills && roomId !== activeRoomId) watch(roomId, displayName).catch(() => {});
    }
  });
  return () => following.abort();
}

export function useStillWatermarks(watch: Watch, displayName: string | undefined): void {
  useEffect(() => followStillWatermarks(watch, displayName), [watch, displayName]);
}
