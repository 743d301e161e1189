import { type RefObject, useEffect } from "react";
import { useAtomValue } from "../../stores/sharedStore";
import { mutedAtom, volumeAtom } from "../../stores/viewerSound";

interface MediaVolumeSyncProps {
  videoRef: RefObject<HTMLMediaElement | null>;
  videoReady: boolean;
  /** A new key means that the element has another source, which may have reset its volume. */
  sourceKey: string | null | undefined;
}

/** Keeps a media element at the viewer's volume. Apart from the stage, so that a moving slider renders only this. */
export function MediaVolumeSync({ videoRef, videoReady, sourceKey }: MediaVolumeSyncProps) {
  const volume = useAtomValue(volumeAtom);
  const isMuted = useAtomValue(mutedAtom);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source needs both values again
  useEffect(() => {
    const element = videoRef.current;
    if (!element) return;
    element.volume = Math.min(1, Math.max(0, volume));
    element.muted = isMuted;
  }, [videoRef, volume, isMuted, videoReady, sourceKey]);
  return null;
}
