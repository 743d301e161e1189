import { useLayoutEffect } from "react";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { isEchoMutedAtom, startMuted } from "../../stores/viewerSound";
import { isOwnCaptureShownAtom } from "../stage/playbackClientKind";

export function useResetViewerVolume(): void {
  useLayoutEffect(startMuted, []);

  const isOwnCapture = useAtomValue(isOwnCaptureShownAtom);
  useLayoutEffect(() => sharedStore.set(isEchoMutedAtom, isOwnCapture), [isOwnCapture]);
}
