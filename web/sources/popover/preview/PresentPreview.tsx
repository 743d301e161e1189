import { type RefObject, useEffect } from "react";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { PreviewWatermark } from "../../controls/PreviewWatermark";
import { PreviewPlaybar } from "./PreviewPlaybar";
import type { PopoverPreview } from "./popoverPreview";
import { useBrowserPreview } from "./useBrowserPreview";
import { useScenePreview } from "./useScenePreview";
import { useScreensharePreview } from "./useScreensharePreview";
import { useStoredFilePreview } from "./useStoredFilePreview";

const EMPTY: PopoverPreview = { text: "Select something to present" };

interface PresentPreviewProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  getFrameSeconds: () => number;
}

/** What the presenter is about to show, with the playbar under it. */
export function PresentPreview({ videoRef, getFrameSeconds }: PresentPreviewProps) {
  // The first one that has something to show.
  const preview =
    [useScreensharePreview(), useBrowserPreview(), useStoredFilePreview(), useScenePreview()].find(Boolean) ??
    EMPTY;
  const hasVideo = "attach" in preview;
  useEffect(() => {
    if (videoRef.current && "attach" in preview) return preview.attach(videoRef.current);
  }, [videoRef, preview]);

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
            {preview.text}
          </p>
        )}
      </div>
      <PreviewPlaybar
        videoRef={videoRef}
        getFrameSeconds={getFrameSeconds}
        isFile={hasVideo && preview.isFile}
      />
    </div>
  );
}
