import { type RefObject, useEffect } from "react";
import { useMutedValue, useVolumeValue } from "../../stores/viewerSound";

interface MediaVolumeSyncProps {
  videoRef: RefObject<HTMLMediaElement | null>;
  videoReady: boolean;
  /** A new key means that the element has another source, which may have reset its volume. */
  sourceKey: string | null | undefined;
  /** Nothing is to be heard, whatever the viewer's volume. */
  isSilent?: boolean;
}

/** Keeps a media element at the viewer's volume. Apart from the stage, so that a moving slider renders only this. */
export function MediaVolumeSync({ videoRef, videoReady, sourceKey, isSilent = false }: MediaVolumeSyncProps) {
  const volume = useVolumeValue();
  const isMuted = useMutedValue();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source needs both values again
  useEffect(() => {
    const element = videoRef.current;
    if (!element) return;
    element.volume = Math.min(1, Math.max(0, volume));
    element.muted = isMuted || isSilent;
  }, [videoRef, volume, isMuted, isSilent, videoReady, sourceKey]);
  return null;
}
