import { useLayoutEffect } from "react";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { audibleVolumeAtom, isEchoMutedAtom, mutedAtom, volumeAtom } from "../../stores/viewerSound";
import { isOwnCaptureShownAtom } from "../stage/playbackClientKind";

/** Every visit to a meeting starts muted: browsers refuse to play audio before the first click. */
export function useResetViewerVolume(): void {
  useLayoutEffect(() => {
    sharedStore.set(volumeAtom, 0);
    sharedStore.set(audibleVolumeAtom, 0);
    sharedStore.set(mutedAtom, true);
  }, []);

  const isOwnCapture = useAtomValue(isOwnCaptureShownAtom);
  useLayoutEffect(() => sharedStore.set(isEchoMutedAtom, isOwnCapture), [isOwnCapture]);
}
