import { useCallback, useState } from "react";
import { isStageUnreachableAtom } from "../../../stores/meetingRoomState";
import { useAtomValue } from "../../../stores/sharedStore";
import { firstPictureTracker } from "../../live/firstPictureTracker";
import type { JanusViewerClient } from "../../live/janusViewerClient";
import { useDisplayedPts } from "../../live/useDisplayedPts";
import { useMeetingIdentity } from "../../session/useMeetingIdentity";
import type { StageSource, StageSourceInput } from "../stageSource";
import { shouldShowStageBuffering } from "../stageState";
import { UnreachableScreen } from "../UnreachableScreen";
import { useStreamClient } from "../useStreamClient";
import { WatermarkErrorOverlay } from "../WatermarkErrorOverlay";
import { liveWatchedPicture } from "./liveWatchedPicture";
import { StageVideoView } from "./StageVideoView";
import { useForensicGuestReport } from "./useForensicGuestReport";
import { useFrozenPicture, useStuckPicture } from "./useFrozenPicture";
import { usePlayRefusal } from "./usePlayRefusal";
import { useRealTimeFile } from "./useRealTimeFile";

/** Every play and step of a real-time file is a short seek: a spinner would flash over the frame under review. */
const SEEK_COVER_DELAY_MS = 300;

/** A stream that arrives over WebRTC: a screen, a window, or a file in real time. */
export function useLiveSource(input: StageSourceInput<JanusViewerClient>): StageSource {
  const { meetingId, videoRef, client, stream, isMuted } = input;
  const { roomId } = stream;
  const { stream: record, streamState } = useStreamClient(client);
  const { mediaStream } = streamState;
  const needsMarks = stream.forensicWatermarkEnabled === true;
  // A stream that needs marks from now on starts with a fresh video element.
  const [shown, setShown] = useState<{ stream: MediaStream | null; hasMarks: boolean } | null>(null);
  const hasPicture = mediaStream !== null && shown?.stream === mediaStream && shown.hasMarks === needsMarks;
  const [isRefused, setRefused] = useState(false);
  const file = useRealTimeFile(input, hasPicture);
  const needsGesture = usePlayRefusal(videoRef, mediaStream !== null);
  // A paused file need not send frames.
  const isFrozen = useFrozenPicture(videoRef, hasPicture && !file.isPaused && !needsGesture);
  const [viewNumber, setViewNumber] = useState(0);
  const showAnew = useCallback(() => {
    setShown(null);
    setViewNumber((number) => number + 1);
  }, []);
  useStuckPicture(isFrozen, showAnew);
  useDisplayedPts({ videoRef, client, videoReady: hasPicture });

  const isUnreachable = useAtomValue(isStageUnreachableAtom);
  const isBlocked = useMeetingIdentity().isGuest && needsMarks;
  useForensicGuestReport(isBlocked ? roomId : null, meetingId);

  const takePicture = useCallback(() => {
    setShown({ stream: mediaStream, hasMarks: needsMarks });
    firstPictureTracker.firstFrame(roomId);
  }, [mediaStream, needsMarks, roomId]);

  const noteRefused = useCallback((isNow: boolean) => {
    setRefused(isNow);
    // A stream that may be shown again later starts with a fresh video element.
    if (isNow) setShown(null);
  }, []);

  return {
    view: mediaStream && (
      <>
        <StageVideoView
          key={viewNumber}
          videoRef={videoRef}
          stream={mediaStream}
          isMuted={isMuted}
          onVideoHasData={takePicture}
          watermarkRoomId={meetingId}
          entry={stream}
          onPlaybackFailedChange={noteRefused}
          toneMapStillRef={file.toneMapStillRef}
        />
        {file.view}
      </>
    ),
    notice: isBlocked ? (
      <WatermarkErrorOverlay errorType="guest" />
    ) : (
      isUnreachable && <UnreachableScreen needsWebRTC />
    ),
    sourceKey: mediaStream?.id ?? null,
    hasPicture,
    blockedBy: isBlocked ? "sign-in" : undefined,
    hasFailed: isRefused || isUnreachable,
    buffering: shouldShowStageBuffering({ webrtcBuffering: file.isSeeking, framesStalled: isFrozen })
      ? { isSeeking: !isFrozen, delayMs: isFrozen ? 0 : SEEK_COVER_DELAY_MS }
      : null,
    needsGesture,
    isPaused: file.isPaused,
    watched: record ? liveWatchedPicture(stream, record) : null,
    pausedFrame: file.pausedFrame,
  };
}
