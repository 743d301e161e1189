import { useEffect, useMemo } from "react";
import { captureRoomThumbnailLoop } from "../../../overlays/previewThumbnail";
import { needsOwnHdrConversion } from "../../../platform/hdrConversion";
import type { StreamEntry } from "../../../realtime/events/streams";
import { ForensicVideoView } from "../forensic/ForensicVideoView";
import { chooseStageMode } from "../hdr/stageMode";
import { ToneMappedVideoView, type ToneMappedVideoViewProps } from "../hdr/ToneMappedVideoView";
import { WebRTCVideoView, type WebRTCVideoViewProps } from "./WebRTCVideoView";

interface StageVideoViewProps extends WebRTCVideoViewProps {
  /** The meeting's id. */
  watermarkRoomId: string;
  /** The stream's entry in the meeting's list. */
  entry: StreamEntry;
  onPlaybackFailedChange: (hasFailed: boolean) => void;
  toneMapStillRef: ToneMappedVideoViewProps["toneMapStillRef"];
}

/**
 * Shows a live stream the way its presenter allows: one that must be marked is never shown bare. The two views
 * are apart so that an element that held a bare stream is never used for a marked one. Where the browser
 * doesn't convert HDR, the marking worker does, or else a canvas over the video.
 */
export function StageVideoView({
  watermarkRoomId,
  entry,
  onPlaybackFailedChange,
  toneMapStillRef,
  ...view
}: StageVideoViewProps) {
  const { roomId, forensicWatermarkEnabled, colorTransfer: transfer, hdrPeakNits } = entry;
  const { videoRef } = view;
  const mode = chooseStageMode({
    watermarkEnabled: forensicWatermarkEnabled === true,
    ownConversion: needsOwnHdrConversion(),
    colorTransfer: transfer,
  });
  const hdr = useMemo(
    () => (transfer ? { transfer, peakNits: hdrPeakNits ?? undefined } : undefined),
    [transfer, hdrPeakNits],
  );
  useEffect(() => {
    if (!forensicWatermarkEnabled) return captureRoomThumbnailLoop(roomId, videoRef);
  }, [roomId, videoRef, forensicWatermarkEnabled]);

  if (forensicWatermarkEnabled) {
    return (
      <ForensicVideoView
        {...view}
        watermarkRoomId={watermarkRoomId}
        roomId={roomId}
        watermarkHdr={mode === "watermark" ? hdr : undefined}
        onPlaybackFailedChange={onPlaybackFailedChange}
      />
    );
  }
  return (
    <>
      <WebRTCVideoView {...view} />
      {mode === "canvas" && hdr && (
        <ToneMappedVideoView videoRef={videoRef} hdr={hdr} toneMapStillRef={toneMapStillRef} />
      )}
    </>
  );
}
