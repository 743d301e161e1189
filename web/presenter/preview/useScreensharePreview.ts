import { type RefObject, useEffect } from "react";
import { screensharePreviewStreamAtom } from "../../publishing/whip/screenshareState";
import { shownSourceAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { NO_OVERLAY } from "./previewRules";
import type { PreviewSource } from "./previewSource";

/** What the page captures by itself. It plays without sound, which the capture would record again. */
export function useScreensharePreview(videoRef: RefObject<HTMLVideoElement | null>): PreviewSource | null {
  const isSelected = useAtomValue(shownSourceAtom)?.type === SourceType.Screenshare;
  const stream = useAtomValue(screensharePreviewStreamAtom);

  useEffect(() => {
    const video = videoRef.current;
    if (!video || !stream || !isSelected) return;
    video.srcObject = new MediaStream(stream.getVideoTracks());
    return () => {
      video.srcObject = null;
    };
  }, [videoRef, stream, isSelected]);

  if (!isSelected) return null;
  return { hasVideo: stream !== null, isAutoplaying: true, overlay: NO_OVERLAY, isDisabled: true };
}
