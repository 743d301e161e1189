import { useEffect } from "react";
import { type RoomPlaybackStates, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { omitKeys } from "./streamList";

/** A file that is still being written grows a little all the time. */
const SAME_FILE_SECONDS = 1;

/** The rooms that show another file than before. */
export function roomsWithNewFile(before: RoomPlaybackStates, now: RoomPlaybackStates): string[] {
  return [...now.values()].flatMap(({ roomId, sourceType, duration }) => {
    const held = before.get(roomId);
    const isOther =
      held && (held.sourceType !== sourceType || Math.abs(held.duration - duration) > SAME_FILE_SECONDS);
    return isOther ? [roomId] : [];
  });
}

export function useThumbnailInvalidation(): void {
  useEffect(() => {
    let known = sharedStore.get(roomPlaybackStatesAtom);
    return sharedStore.sub(roomPlaybackStatesAtom, () => {
      const now = sharedStore.get(roomPlaybackStatesAtom);
      const changed = roomsWithNewFile(known, now);
      known = now;
      const thumbnails = sharedStore.get(roomThumbnailsAtom);
      if (!changed.some((roomId) => roomId in thumbnails)) return;
      sharedStore.set(roomThumbnailsAtom, omitKeys(thumbnails, changed));
    });
  }, []);
}
