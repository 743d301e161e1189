import { type ReactNode, type RefObject, useEffect, useRef } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import type { RoomWatermark } from "../../realtime/events/streams";
import { useWatermarkTamperGuard } from "./useWatermarkTamperGuard";

interface MarkedPictureProps {
  /** Null when the children draw the picture without a video element. */
  videoRef: RefObject<HTMLVideoElement | null> | null;
  watermark: RoomWatermark | undefined;
  hasPicture: boolean;
  /** Holds the element of `videoRef`. */
  children: ReactNode;
}

/**
 * The text watermark exists only in the DOM: picture-in-picture, native full screen and copied
 * frames, all offered in the video's context menu, would show the video without it.
 */
function useKeptInPage(
  videoRef: RefObject<HTMLVideoElement | null> | null,
  isNeeded: boolean,
  hasPicture: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another video can be another element in the same ref
  useEffect(() => {
    const video = videoRef?.current;
    if (!video) return;
    // Whoever shows the same element next decides it anew.
    video.disablePictureInPicture = isNeeded;
    if (!isNeeded) return;
    leaveNativeViews(video);
    const refuse = (event: Event) => event.preventDefault();
    video.addEventListener("contextmenu", refuse);
    return () => video.removeEventListener("contextmenu", refuse);
  }, [videoRef, isNeeded, hasPicture]);
}

/** The viewer may have opened them before the presenter set the watermark. */
function leaveNativeViews(video: HTMLVideoElement): void {
  video.controls = false;
  if (document.fullscreenElement === video) void document.exitFullscreen().catch(() => {});
  if (document.pictureInPictureElement === video) void document.exitPictureInPicture().catch(() => {});
}

/** A video under its presenter's text watermark. */
export function MarkedPicture({ videoRef, watermark, hasPicture, children }: MarkedPictureProps) {
  const container = useRef<HTMLDivElement>(null);
  const timesTampered = useWatermarkTamperGuard(container, watermark?.text);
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
