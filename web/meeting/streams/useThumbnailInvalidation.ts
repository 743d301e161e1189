import { useEffect } from "react";
import { removeRoomThumbnail } from "../../overlays/previewThumbnail";
import { type RoomPlaybackStates, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { activeRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** A file that is still being written grows a little all the time. */
const SAME_FILE_SECONDS = 1;
/** Only the room on the stage renews its thumbnail. Hosts would pin others by what they showed long ago. */
const KEPT_OFF_STAGE_MS = 60_000;

/** The rooms that show another file than before. */
export function roomsWithNewFile(before: RoomPlaybackStates, now: RoomPlaybackStates): string[] {
  return [...now.values()].flatMap(({ roomId, sourceType, duration }) => {
    const held = before.get(roomId);
    const isOther =
      held && (held.sourceType !== sourceType || Math.abs(held.duration - duration) > SAME_FILE_SECONDS);
    return isOther ? [roomId] : [];
  });
}

/** Returns the function that ends this. */
export function dropThumbnailsOffStage(): () => void {
  const removals = new Map<string, ReturnType<typeof setTimeout>>();
  let onStage = sharedStore.get(activeRoomIdAtom);
  const unsubscribe = sharedStore.sub(activeRoomIdAtom, () => {
    const left = onStage;
    onStage = sharedStore.get(activeRoomIdAtom);
    if (onStage) clearTimeout(removals.get(onStage));
    if (left) removals.set(left, setTimeout(removeRoomThumbnail, KEPT_OFF_STAGE_MS, left));
  });
  return () => {
    unsubscribe();
    removals.forEach(clearTimeout);
  };
}

export function useThumbnailInvalidation(): void {
  useEffect(dropThumbnailsOffStage, []);
  useEffect(() => {
    let known = sharedStore.get(roomPlaybackStatesAtom);
    return sharedStore.sub(roomPlaybackStatesAtom, () => {
      const now = sharedStore.get(roomPlaybackStatesAtom);
      roomsWithNewFile(known, now).forEach(removeRoomThumbnail);
      known = now;
    });
  }, []);
}
