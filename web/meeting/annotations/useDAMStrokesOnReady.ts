import { type RefObject, useEffect } from "react";
import type { DrawingOverlayHandle } from "./DrawingOverlay";

interface ReadyFile {
  videoRef: RefObject<HTMLVideoElement | null>;
  overlayRef: RefObject<DrawingOverlayHandle | null>;
  /** A buffered file has its picture. */
  isDAM: boolean;
  videoRoomId: string;
}

/** Paints the marks on a file anew each time it begins to play. */
export function useDAMStrokesOnReady({ videoRef, overlayRef, isDAM, videoRoomId }: ReadyFile): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another room may have another element
  useEffect(() => {
    const video = videoRef.current;
    if (!isDAM || !video) return;
    const paint = () => overlayRef.current?.setupCanvas();
    video.addEventListener("playing", paint);
    return () => video.removeEventListener("playing", paint);
  }, [videoRef, overlayRef, isDAM, videoRoomId]);
}
