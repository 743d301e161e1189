import type { RefObject } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import { useAtomValue } from "../../stores/sharedStore";
import {
  watermarkPositionAtom,
  watermarkSizeAtom,
  watermarkTextAtom,
} from "../../streaming/store/streamingState";

/** The visible watermark over a presenter's preview. It also stands while the video is off, to show a live change. */
export function PreviewWatermark({ videoRef }: { videoRef: RefObject<HTMLVideoElement | null> }) {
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
