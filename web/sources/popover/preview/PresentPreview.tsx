import { type RefObject, useEffect, useState } from "react";
import { BUFFERING_TEXT } from "../../../media/info/readiness";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { useAtomValue } from "../../../stores/sharedStore";
import { DrmBadge } from "../../../ui/DrmBadge";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { Spinner } from "../../../ui/Spinner";
import { PreviewWatermark } from "../../controls/PreviewWatermark";
import { isSelectionBufferingAtom } from "../../presenting/selectedUpload";
import { PreviewPlaybar } from "./PreviewPlaybar";
import type { PopoverPreview } from "./popoverPreview";
import { useBrowserPreview } from "./useBrowserPreview";
import { useScenePreview } from "./useScenePreview";
import { useScreensharePreview } from "./useScreensharePreview";
import { useStoredFilePreview } from "./useStoredFilePreview";

const EMPTY: PopoverPreview = { text: "Select something to present" };
const FAILED: PopoverPreview = { text: "Select a video file to present" };

interface PresentPreviewProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  getFrameSeconds: () => number;
}

/** What the presenter is about to show, with the playbar under it. */
export function PresentPreview({ videoRef, getFrameSeconds }: PresentPreviewProps) {
  // The first one that has something to show.
  const chosen =
    [useScreensharePreview(), useBrowserPreview(), useStoredFilePreview(), useScenePreview()].find(Boolean) ??
    EMPTY;
  const [failed, setFailed] = useState<PopoverPreview | null>(null);
  const preview = failed === chosen ? FAILED : chosen;
  const hasVideo = "attach" in preview;
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !("attach" in chosen)) return;
    const fail = () => setFailed(chosen);
    const detach = chosen.attach(video, fail);
    video.addEventListener("error", fail);
    return () => {
      video.removeEventListener("error", fail);
      detach();
    };
  }, [videoRef, chosen]);
  const isFileSelected = useAtomValue(selectedSourceAtom)?.type === "dam";
  const isBuffering = useAtomValue(isSelectionBufferingAtom) && isFileSelected;

  return (
    <div>
      {/* On a phone held sideways it leaves room for what can be chosen. */}
      <div
        data-theme="dark"
        className="relative isolate aspect-41/20 max-h-[max(2.5rem,calc(100dvh-320px))] w-full bg-stage text-ink"
      >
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
          <p className="absolute inset-0 grid place-content-center justify-items-center gap-2 px-4 text-center text-body-sm text-ink-muted">
            {preview.isProtected && <DrmBadge size="full" />}
            {preview.text}
          </p>
        )}
        {isBuffering && (
          <p
            role="status"
            className="absolute inset-0 flex flex-col items-center justify-center gap-2 bg-black/60 text-body-sm"
          >
            <Spinner size={20} aria-hidden />
            {BUFFERING_TEXT}
          </p>
        )}
      </div>
      <PreviewPlaybar
        videoRef={videoRef}
        getFrameSeconds={getFrameSeconds}
        isFile={hasVideo && preview.isFile}
        isCapture={hasVideo && !preview.isFile}
        hasSound={hasVideo && preview.hasSound}
      />
    </div>
  );
}
