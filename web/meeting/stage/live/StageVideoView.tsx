import type { StreamEntry } from "../../../realtime/events/streams";
import { ForensicVideoView } from "../forensic/ForensicVideoView";
import { WebRTCVideoView, type WebRTCVideoViewProps } from "./WebRTCVideoView";

interface StageVideoViewProps extends WebRTCVideoViewProps {
  meetingId: string;
  /** The stream's entry in the meeting's list. */
  protection: Pick<StreamEntry, "roomId" | "forensicWatermarkEnabled">;
  onPlaybackFailedChange: (hasFailed: boolean) => void;
}

/**
 * Shows a live stream the way its presenter allows: one that must be marked is never shown bare. The two views
 * are apart so that an element that held a bare stream is never used for a marked one.
 */
export function StageVideoView({
  meetingId,
  protection,
  onPlaybackFailedChange,
  ...view
}: StageVideoViewProps) {
  if (!protection.forensicWatermarkEnabled) return <WebRTCVideoView {...view} />;
  return (
    <ForensicVideoView
      {...view}
      meetingId={meetingId}
      roomId={protection.roomId}
      onPlaybackFailedChange={onPlaybackFailedChange}
    />
  );
}
