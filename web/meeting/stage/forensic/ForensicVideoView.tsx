import { useEffect } from "react";
import { WebRTCVideoView, type WebRTCVideoViewProps } from "../live/WebRTCVideoView";
import { WatermarkErrorOverlay } from "../WatermarkErrorOverlay";
import { useForensicReports } from "./useForensicReports";
import { useWatermarkedStream } from "./useWatermarkedStream";

interface ForensicVideoViewProps extends WebRTCVideoViewProps {
  meetingId: string;
  roomId: string;
  onPlaybackFailedChange: (hasFailed: boolean) => void;
}

/** Shows a live stream only in copies that carry the viewer's marks in their pixels. */
export function ForensicVideoView({
  meetingId,
  roomId,
  stream,
  onPlaybackFailedChange,
  ...view
}: ForensicVideoViewProps) {
  const { effectiveStream, errorType, watermark } = useWatermarkedStream(stream, meetingId);
  useForensicReports({ meetingId, roomId, errorType, watermark });

  const hasFailed = errorType !== null;
  useEffect(() => {
    if (!hasFailed) return;
    onPlaybackFailedChange(true);
    return () => onPlaybackFailedChange(false);
  }, [hasFailed, onPlaybackFailedChange]);

  return (
    <>
      <WebRTCVideoView {...view} stream={effectiveStream} />
      {errorType && <WatermarkErrorOverlay errorType={errorType} />}
    </>
  );
}
