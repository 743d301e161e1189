import type { RefObject } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import { useAtomValue } from "../../stores/sharedStore";
import {
  watermarkPositionAtom,
  watermarkSizeAtom,
  watermarkTextAtom,
} from "../../streaming/store/streamingState";

/** Also stands while the picture is off, so that a change made live can be seen. */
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
