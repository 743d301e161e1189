import { type ReactNode, type RefObject, useEffect, useRef } from "react";
import { listen } from "../../lib/listen";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import type { RoomWatermark } from "../../realtime/events/streams";
import { keepInPage } from "./keepInPage";
import { useWatermarkTamperGuard } from "./useWatermarkTamperGuard";

interface MarkedPictureProps {
  /** Null when the children draw the picture without a video element. */
  videoRef: RefObject<HTMLVideoElement | null> | null;
  watermark: RoomWatermark | undefined;
  hasPicture: boolean;
  /** Holds the element of `videoRef`. */
  children: ReactNode;
}

/** The text watermark exists only in the DOM. */
function useKeptInPage(
  videoRef: RefObject<HTMLVideoElement | null> | null,
  isNeeded: boolean,
  hasPicture: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another video can be another element in the same ref
  useEffect(() => {
    const video = videoRef?.current;
    if (!video) return;
    if (isNeeded) return keepInPage(video);
    video.disablePictureInPicture = false;
  }, [videoRef, isNeeded, hasPicture]);
}

/** The browser's menu offers to save what an element shows, which can be a whole film. A text field needs the menu. */
function useNoContextMenu(container: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (!container.current) return;
    return listen(container.current, {
      contextmenu: (event) => event.target instanceof HTMLInputElement || event.preventDefault(),
    });
  }, [container]);
}

/** A video under its presenter's text watermark. */
export function MarkedPicture({ videoRef, watermark, hasPicture, children }: MarkedPictureProps) {
  const container = useRef<HTMLDivElement>(null);
  const timesTampered = useWatermarkTamperGuard(container, watermark?.text);
  useNoContextMenu(container);
  useKeptInPage(videoRef, Boolean(watermark?.text.trim()), hasPicture);
  return (
    <div ref={container} className="absolute inset-0">
      {children}
      {watermark && (
        // The overlay looks for its video once: with the first frame the element is surely there.
        <VisibleWatermarkOverlay key={`${timesTampered} ${hasPicture}`} videoRef={videoRef} {...watermark} />
      )}
    </div>
  );
}
