import { type ReactNode, type RefObject, useEffect, useRef } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import type { RoomWatermark } from "../../realtime/events/streams";
import { useWatermarkTamperGuard } from "./useWatermarkTamperGuard";

interface MarkedPictureProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  watermark: RoomWatermark | undefined;
  hasPicture: boolean;
  /** Holds the element of `videoRef`. */
  children: ReactNode;
}

/**
 * The text over a picture exists in the page only: the browser's own small window, its full screen and the
 * frames that it copies, all offered in the picture's menu, would show it bare.
 */
function useKeptInPage(
  videoRef: RefObject<HTMLVideoElement | null>,
  isNeeded: boolean,
  hasPicture: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another picture can be another element in the same ref
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !isNeeded) return;
    const refuse = (event: Event) => event.preventDefault();
    video.disablePictureInPicture = true;
    video.addEventListener("contextmenu", refuse);
    return () => {
      video.disablePictureInPicture = false;
      video.removeEventListener("contextmenu", refuse);
    };
  }, [videoRef, isNeeded, hasPicture]);
}

/** A picture under the text that its presenter laid over it. */
export function MarkedPicture({ videoRef, watermark, hasPicture, children }: MarkedPictureProps) {
  const container = useRef<HTMLDivElement>(null);
  const timesTampered = useWatermarkTamperGuard(container, watermark?.text);
  useKeptInPage(videoRef, Boolean(watermark?.text.trim()), hasPicture);
  return (
    <div ref={container} className="absolute inset-0">
      {children}
      {watermark && (
        // The overlay looks for its picture once: with the first picture the element is surely there.
        <VisibleWatermarkOverlay key={`${timesTampered} ${hasPicture}`} videoRef={videoRef} {...watermark} />
      )}
    </div>
  );
}
