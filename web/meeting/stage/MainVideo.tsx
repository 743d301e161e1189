import { memo, useCallback, useRef, useState } from "react";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { mutedAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { firstFrameTracker } from "../live/firstFrameTracker";
import type { JanusViewerClient } from "../live/janusViewerClient";
import { unreachableRoomIdsAtom } from "../live/unreachableRooms";
import { useDisplayedPts } from "../live/useDisplayedPts";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { MediaVolumeSync } from "../toolbar/MediaVolumeSync";
import { BlockScreen } from "./BlockScreen";
import { EmptyView } from "./EmptyView";
import { liveWatchedPicture } from "./liveWatchedPicture";
import { MarkedPicture } from "./MarkedPicture";
import { StageCover } from "./StageCover";
import { StageVideoView } from "./StageVideoView";
import { decideStageState } from "./stageState";
import { TapToPlayCover } from "./TapToPlayCover";
import { UnreachableScreen } from "./UnreachableScreen";
import { useForensicGuestReport } from "./useForensicGuestReport";
import { useFrozenPicture, useStuckPicture } from "./useFrozenPicture";
import { useIOSTapToPlay } from "./useIOSTapToPlay";
import { useStageState } from "./useStageState";
import { useStreamRecord } from "./useStreamRecord";
import { useWatchSession } from "./useWatchSession";
import { WatermarkErrorOverlay } from "./WatermarkErrorOverlay";

interface MainVideoProps {
  meetingId: string;
  /** Receives the active stream; null between two attempts. */
  client: JanusViewerClient | null;
  activeStream: StreamEntry | undefined;
  watermark: RoomWatermark | undefined;
}

/** The meeting's stage: the active stream's video, or the reason why there is none. */
export const MainVideo = memo(function MainVideo({
  meetingId,
  client,
  activeStream,
  watermark,
}: MainVideoProps) {
  const roomId = activeStream?.roomId ?? null;
  const videoRef = useRef<HTMLVideoElement>(null);
  const record = useStreamRecord(client);
  const mediaStream = record?.mediaStream ?? null;
  const needsMarks = activeStream?.forensicWatermarkEnabled === true;
  // A stream that needs marks from now on starts with a fresh video element.
  const [shown, setShown] = useState<{ stream: MediaStream | null; hasMarks: boolean } | null>(null);
  const hasPicture = mediaStream !== null && shown?.stream === mediaStream && shown.hasMarks === needsMarks;
  const [isRefused, setRefused] = useState(false);
  const isFrozen = useFrozenPicture(videoRef, hasPicture);
  const [viewNumber, setViewNumber] = useState(0);
  const showAnew = useCallback(() => {
    setShown(null);
    setViewNumber((number) => number + 1);
  }, []);
  useStuckPicture(isFrozen, showAnew);

  const isMuted = useAtomValue(mutedAtom);
  const watchBlock = useAtomValue(watchBlockAtom);
  const block = watchBlock?.roomId === roomId ? watchBlock : null;
  const isUnreachable = useAtomValue(unreachableRoomIdsAtom).some((id) => id === roomId);
  const isForeignToMarks = useMeetingIdentity().isGuest && needsMarks;
  useForensicGuestReport(isForeignToMarks ? roomId : null, meetingId);

  const takePicture = useCallback(() => {
    setShown({ stream: mediaStream, hasMarks: needsMarks });
    if (!roomId) return;
    firstFrameTracker.firstFrame(roomId);
    sharedStore.set(watchBlockAtom, (held) => (held?.roomId === roomId ? null : held));
  }, [mediaStream, needsMarks, roomId]);

  const noteRefused = useCallback((isNow: boolean) => {
    setRefused(isNow);
    // A stream that may be shown again later starts with a fresh video element.
    if (isNow) setShown(null);
  }, []);

  const isBlocked = block !== null || isForeignToMarks;
  const hasFailed = isRefused || isUnreachable;
  const state = decideStageState({ isBlocked, hasFailed, hasPicture, isStalled: isFrozen });
  useStageState(roomId, state);
  const { needsTap, playOnTap } = useIOSTapToPlay({
    videoRef,
    isLoading: state === "loading",
    resetKey: roomId,
  });
  useDisplayedPts({ videoRef, client, isDAM: false, videoReady: hasPicture });
  useWatchSession(
    activeStream && record ? liveWatchedPicture(meetingId, activeStream, record) : null,
    hasPicture,
  );

  if (!activeStream) return <EmptyView />;
  if (block) return <BlockScreen block={block} />;
  if (isForeignToMarks) return <WatermarkErrorOverlay errorType="guest" />;
  if (isUnreachable) return <UnreachableScreen />;
  return (
    <>
      {mediaStream && (
        <MarkedPicture videoRef={videoRef} watermark={watermark} hasPicture={hasPicture}>
          <StageVideoView
            key={viewNumber}
            videoRef={videoRef}
            stream={mediaStream}
            isMuted={isMuted}
            onVideoHasData={takePicture}
            meetingId={meetingId}
            protection={activeStream}
            onPlaybackFailedChange={noteRefused}
          />
          <MediaVolumeSync videoRef={videoRef} videoReady={hasPicture} sourceKey={mediaStream.id} />
        </MarkedPicture>
      )}
      {state === "stalled" && !hasFailed && <StageCover isTransparent text="Buffering, please wait…" />}
      {state === "loading" &&
        (needsTap ? (
          <TapToPlayCover onTap={() => void playOnTap()} />
        ) : (
          <StageCover text="Loading remote stream…" />
        ))}
    </>
  );
});
