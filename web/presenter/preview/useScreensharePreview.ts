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
  const whipStream = useAtomValue(screensharePreviewStreamAtom);

  useEffect(() => {
    const video = videoRef.current;
    if (!video || !whipStream || !isSelected) return;
    video.srcObject = new MediaStream(whipStream.getVideoTracks());
    return () => {
      video.srcObject = null;
    };
  }, [videoRef, whipStream, isSelected]);

  if (!isSelected) return null;
  return { hasVideo: whipStream !== null, isAutoplaying: true, overlay: NO_OVERLAY, isDisabled: true };
}
