import { useEffect } from "react";
import type { StreamEntry } from "../../realtime/events/streams";
import { WatermarkErrorOverlay } from "./WatermarkErrorOverlay";
import { WebRTCVideoView, type WebRTCVideoViewProps } from "./WebRTCVideoView";

interface StageVideoViewProps extends WebRTCVideoViewProps {
  /** Of the stream's entry in the meeting's list. */
  protection: Pick<StreamEntry, "forensicWatermarkEnabled">;
  onPlaybackFailedChange: (hasFailed: boolean) => void;
}

/** Shows a live stream the way its presenter allows: one that must be marked is never shown bare. */
export function StageVideoView({ protection, onPlaybackFailedChange, ...view }: StageVideoViewProps) {
  const mustBeMarked = protection.forensicWatermarkEnabled === true;
  useEffect(() => {
    if (!mustBeMarked) return;
    onPlaybackFailedChange(true);
    return () => onPlaybackFailedChange(false);
  }, [mustBeMarked, onPlaybackFailedChange]);

  if (mustBeMarked) return <WatermarkErrorOverlay errorType="not-supported" />;
  return <WebRTCVideoView {...view} />;
}
