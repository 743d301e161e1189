import { type RefObject, useEffect } from "react";
import { VisibleWatermarkOverlay } from "../../../overlays/watermark/VisibleWatermarkOverlay";
import { useAtomValue } from "../../../stores/sharedStore";
import {
  watermarkPositionAtom,
  watermarkSizeAtom,
  watermarkTextAtom,
} from "../../../streaming/store/streamingState";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { PreviewPlaybar } from "./PreviewPlaybar";
import type { PopoverPreview } from "./popoverPreview";
import { useBrowserFilePreview, useCapturePreview } from "./useBrowserPreview";
import { useScenePreview } from "./useScenePreview";
import { useScreensharePreview } from "./useScreensharePreview";

/** What the presenter is about to show, with the playbar under it. */
export function PresentPreview({ videoRef }: { videoRef: RefObject<HTMLVideoElement | null> }) {
  // The first one that has something to show.
  const preview =
    [useScreensharePreview(), useCapturePreview(), useBrowserFilePreview(), useScenePreview()].find(
      Boolean,
    ) ?? null;
  const hasVideo = preview !== null && preview.kind !== "text";
  useMedia(videoRef, preview);

  return (
    <div>
      <div data-theme="dark" className="relative isolate aspect-41/20 bg-stage text-ink">
        {/* biome-ignore lint/a11y/useMediaCaption: a preview has none */}
        <video
          ref={videoRef}
          aria-label="Preview"
          playsInline
          preload="metadata"
          className={mergeClassNames("absolute inset-0 size-full object-contain", !hasVideo && "invisible")}
        />
        {hasVideo ? (
          <PreviewWatermark videoRef={videoRef} />
        ) : (
          <p className="absolute inset-0 grid place-items-center px-4 text-center text-body-sm text-ink-muted">
            {preview?.kind === "text" ? preview.text : "Select something to present"}
          </p>
        )}
      </div>
      <PreviewPlaybar videoRef={videoRef} isFile={preview?.kind === "file"} />
    </div>
  );
}

function PreviewWatermark({ videoRef }: { videoRef: RefObject<HTMLVideoElement | null> }) {
  return (
    <VisibleWatermarkOverlay
      text={useAtomValue(watermarkTextAtom)}
      position={useAtomValue(watermarkPositionAtom)}
      size={useAtomValue(watermarkSizeAtom)}
      videoRef={videoRef}
      scaleToContentHeight
    />
  );
}

function useMedia(videoRef: RefObject<HTMLVideoElement | null>, preview: PopoverPreview | null): void {
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !preview || preview.kind === "text") return;
    if (preview.kind === "capture") {
      // Its sound would be captured again.
      video.muted = true;
      video.srcObject = preview.stream;
      video.play().catch(() => {});
    } else {
      video.src = preview.url;
      if (preview.frameRate) video.dataset.frameRate = String(preview.frameRate);
    }
    return () => {
      video.srcObject = null;
      video.removeAttribute("src");
      delete video.dataset.frameRate;
      video.load();
    };
  }, [videoRef, preview]);
}
