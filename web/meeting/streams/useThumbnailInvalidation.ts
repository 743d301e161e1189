import { useEffect } from "react";
import { removeRoomThumbnail } from "../../overlays/previewThumbnail";
import { type RoomPlaybackStates, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { sharedStore } from "../../stores/sharedStore";

/** A file that is still being written grows a little all the time. */
const SAME_FILE_SECONDS = 1;

/** The rooms that show another file than before. */
function roomsWithNewFile(before: RoomPlaybackStates, now: RoomPlaybackStates): string[] {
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
      roomsWithNewFile(known, now).forEach(removeRoomThumbnail);
      known = now;
    });
  }, []);
}
