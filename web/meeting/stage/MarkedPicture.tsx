import { type ReactNode, type RefObject, useRef } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import type { RoomWatermark } from "../../realtime/events/streams";
import { useKeptInPage } from "./useKeptInPage";
import { useWatermarkTamperGuard } from "./useWatermarkTamperGuard";

interface MarkedPictureProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  watermark: RoomWatermark | undefined;
  hasPicture: boolean;
  /** Holds the element of `videoRef`. */
  children: ReactNode;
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
