import { useEffect } from "react";
import { captureRoomThumbnailLoop, removeRoomThumbnail } from "../../../overlays/previewThumbnail";
import { useReportFlag } from "../../../ui/useReportFlag";
import { useToneMapReport } from "../hdr/ToneMappedVideoView";
import type { HdrSource } from "../hdr/toneMapShader";
import { WebRTCVideoView, type WebRTCVideoViewProps } from "../live/WebRTCVideoView";
import { WatermarkErrorOverlay } from "../WatermarkErrorOverlay";
import { useForensicReports } from "./useForensicReports";
import { useWatermarkedStream } from "./useWatermarkedStream";

interface ForensicVideoViewProps extends WebRTCVideoViewProps {
  /** The meeting's id: its service makes the marks. */
  watermarkRoomId: string;
  roomId: string;
  /** Given when the frames must also be converted to SDR. */
  watermarkHdr: HdrSource | undefined;
  onPlaybackFailedChange: (hasFailed: boolean) => void;
}

/** Shows a live stream only in copies that carry the viewer's marks in their pixels. */
export function ForensicVideoView({
  watermarkRoomId: meetingId,
  roomId,
  stream,
  watermarkHdr,
  onPlaybackFailedChange,
  ...view
}: ForensicVideoViewProps) {
  const { effectiveStream, errorType, marks, isToneMapped } = useWatermarkedStream(
    stream,
    meetingId,
    watermarkHdr,
  );
  const { videoRef } = view;
  useEffect(() => {
    // It may be of the video before, which had no marks.
    removeRoomThumbnail(roomId);
    if (marks) return captureRoomThumbnailLoop(roomId, videoRef, marks);
  }, [roomId, videoRef, marks]);
  useToneMapReport(isToneMapped);
  useForensicReports({ meetingId, roomId, errorType });

  useReportFlag(errorType !== null, onPlaybackFailedChange);

  return (
    <>
      <WebRTCVideoView {...view} stream={effectiveStream} />
      {errorType && <WatermarkErrorOverlay errorType={errorType} />}
    </>
  );
}
