import { useLayoutEffect } from "react";
import { sharedStore } from "../../stores/sharedStore";
import { audibleVolumeAtom, mutedAtom, volumeAtom } from "../../stores/viewerSound";

/** Every visit to a meeting starts muted: browsers refuse to play audio before the first click. */
export function useResetViewerVolume(): void {
  useLayoutEffect(() => {
    sharedStore.set(volumeAtom, 0);
    sharedStore.set(audibleVolumeAtom, 0);
    sharedStore.set(mutedAtom, true);
  }, []);
}
