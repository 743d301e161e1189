import { useLayoutEffect } from "react";
import { mutedAtom, volumeAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Every visit to a meeting starts muted: browsers refuse to play audio before the first click. */
export function useResetViewerVolume(): void {
  useLayoutEffect(() => {
    sharedStore.set(volumeAtom, 0);
    sharedStore.set(mutedAtom, true);
  }, []);
}
