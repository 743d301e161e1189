import { useEffect } from "react";
import { activeRoomIdAtom, roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { onRoomEvent } from "../streams/roomEvents";
import { streamsAtom } from "../streams/streamsState";

type Watch = (roomId: string, displayName?: string) => Promise<unknown>;

/**
 * Asks again for the rooms whose tiles show a still, once the event channel is back: their text watermarks may have
 * changed during the interruption.
 */
export function followStillWatermarks(watch: Watch, displayName?: string): () => void {
  const following = new AbortController();
  onRoomEvent("channel-restored", following.signal, () => {
    const stills = sharedStore.get(roomThumbnailsAtom);
    const activeRoomId = sharedStore.get(activeRoomIdAtom);
    const others = sharedStore
      .get(streamsAtom)
      .map(({ roomId }) => roomId)
      .filter((roomId) => roomId in stills && roomId !== activeRoomId);
    if (others.length === 0) return;
    // The service counts a viewer in the room that they asked for last.
    for (const roomId of activeRoomId ? [...others, activeRoomId] : others) {
      // A refusal also comes as an event.
      watch(roomId, displayName).catch(() => {});
    }
  });
  return () => following.abort();
}

export function useStillWatermarks(watch: Watch, displayName?: string): void {
  useEffect(() => followStillWatermarks(watch, displayName), [watch, displayName]);
}
