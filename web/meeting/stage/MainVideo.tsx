import { memo, type Ref, useCallback, useEffect, useImperativeHandle, useRef } from "react";
import { DAMClient, type DAMStreamData } from "../../playback/sync/damClient";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { mutedAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { useFrameInterval } from "../../webrtc/frames/useFrameInterval";
import { DrawingOverlay } from "../annotations/DrawingOverlay";
import type { DrawingTool } from "../annotations/useDrawingControls";
import { type StrokeDraft, useStageDrawing } from "../annotations/useStageDrawing";
import { useAnnotationWriteback } from "../annotations/writeback/useAnnotationWriteback";
import { WritebackBanner } from "../annotations/writeback/WritebackBanner";
import { isBufferedStream } from "../buffered/bufferedConnection";
import { BlockScreen } from "./BlockScreen";
import { EmptyView } from "./EmptyView";
import { useFileSource } from "./file/useFileSource";
import { useLiveSource } from "./live/useLiveSource";
import type { PausedFrameControls } from "./live/useRealTimeFile";
import { MarkedPicture } from "./MarkedPicture";
import { MediaVolumeSync } from "./MediaVolumeSync";
import { StageCover } from "./StageCover";
import { useSceneSource } from "./scene/useSceneSource";
import type { RoomClient } from "./stageSource";
import { decideStageState } from "./stageState";
import { TapToPlayCover } from "./TapToPlayCover";
import { useIOSTapToPlay } from "./useIOSTapToPlay";
import { useStageState } from "./useStageState";
import { useWatchSession } from "./useWatchSession";

/** What the room's controls may ask of the stage. Times are seconds of the file. */
export interface MainVideoHandle extends PausedFrameControls {
  play(): void;
  unmute(): void;
  isPaused(): boolean;
  getCurrentTime(): number;
  getDuration(): number;
  getFrameIntervalSeconds(): number;
  /** For everybody who watches this presentation. */
  clearDrawings(): void;
}

interface MainVideoProps {
  meetingId: string;
  /** Receives the active stream; null between two attempts. */
  client: RoomClient | null;
  activeStream: StreamEntry | undefined;
  watermark: RoomWatermark | undefined;
  /** The room's controls are visible. */
  showOverlay: boolean;
  isReadOnlyPlayback: boolean;
  /** Null unless the viewer is drawing. */
  drawTool: DrawingTool | null;
  strokeColor: string;
  ref: Ref<MainVideoHandle>;
}

/** The preview of a protected file plays without a key system, and must not leave the page either. */
const isProtectedFile = ({ drmConfig, drmProtected }: DAMStreamData) =>
  drmConfig !== undefined || drmProtected === true;

/**
 * The meeting's stage: the active stream's video, or the reason why there is none. Each kind of stream is a
 * `StageSource`; covers, marks and reports are the same for all.
 */
export const MainVideo = memo(function MainVideo({
  client,
  activeStream,
  watermark,
  drawTool,
  strokeColor,
  ref,
  ...room
}: MainVideoProps) {
  const roomId = activeStream?.roomId ?? null;
  const videoRef = useRef<HTMLVideoElement>(null);
  const input = { ...room, videoRef, isMuted: useAtomValue(mutedAtom) };
  const isFile = client
    ? client instanceof DAMClient
    : activeStream !== undefined && isBufferedStream(activeStream);
  const isScene = !isFile && activeStream?.streamType === StreamMode.Miris;
  const live = useLiveSource({
    ...input,
    client: client instanceof DAMClient ? null : client,
    stream: isFile || isScene ? undefined : activeStream,
  });
  const file = useFileSource({
    ...input,
    client: client instanceof DAMClient ? client : null,
    stream: isFile ? activeStream : undefined,
  });
  const scene = useSceneSource(input, isScene ? activeStream : undefined);
  const source = isScene ? scene : isFile ? file : live.source;
  const { hasPicture, hasFailed, buffering, sourceKey, coverDelayMs, playhead } = source;

  const watchBlock = useAtomValue(watchBlockAtom);
  const block = watchBlock?.roomId === roomId ? watchBlock : null;
  useEffect(() => {
    if (hasPicture) sharedStore.set(watchBlockAtom, (held) => (held?.roomId === roomId ? null : held));
  }, [hasPicture, roomId]);

  const state = decideStageState({ ...source, isBlocked: block !== null || source.isBlocked === true });
  useStageState(roomId, state);
  useWatchSession(source.watched, hasPicture);
  const { needsTap, playOnTap } = useIOSTapToPlay({
    videoRef,
    isLoading: state === "loading",
    resetKey: sourceKey,
    shouldRemainPaused: source.isPaused,
  });

  const { strokes, handleStrokeComplete, handleClearAll } = useStageDrawing(room.meetingId, roomId);
  const fileRoomId = isFile ? roomId : null;
  const { onLocalStroke, holdCommit, cancelPending } = useAnnotationWriteback({
    fileRoomId,
    assetId: client instanceof DAMClient ? client.getDAMStreamData().assetId : undefined,
    videoRef,
    getMediaTimeSec: () =>
      playhead
        ? Math.min(playhead.getCurrentTime(), playhead.getDuration())
        : (videoRef.current?.currentTime ?? 0),
    isCaptureBlocked:
      activeStream?.forensicWatermarkEnabled === true ||
      (client instanceof DAMClient && isProtectedFile(client.getDAMStreamData())),
  });
  const completeStroke = (draft: StrokeDraft) => {
    const stroke = handleStrokeComplete(draft);
    onLocalStroke(stroke);
    return stroke;
  };
  const clearDrawings = useCallback(() => {
    cancelPending();
    handleClearAll();
  }, [cancelPending, handleClearAll]);
  const { getFrameIntervalSeconds } = useFrameInterval({ videoRef, videoReady: hasPicture });
  useImperativeHandle(
    ref,
    () => ({
      play: () => void videoRef.current?.play().catch(() => {}),
      unmute() {
        if (videoRef.current) videoRef.current.muted = false;
      },
      isPaused: () => videoRef.current?.paused ?? true,
      getCurrentTime: () => videoRef.current?.currentTime ?? 0,
      getDuration: () => videoRef.current?.duration || 0,
      getFrameIntervalSeconds,
      clearDrawings,
      ...playhead,
      ...live.pausedFrame,
    }),
    [getFrameIntervalSeconds, clearDrawings, playhead, live.pausedFrame],
  );

  if (!activeStream) return <EmptyView />;
  if (block) return <BlockScreen block={block} />;
  if (source.notice) return source.notice;
  return (
    <>
      {source.view && (
        <MarkedPicture
          videoRef={source.hasVideo === false ? null : videoRef}
          watermark={watermark}
          hasPicture={hasPicture}
        >
          {source.view}
          {hasPicture && source.hasVideo !== false && (
            <DrawingOverlay
              key={`${roomId} ${sourceKey}`}
              videoRef={videoRef}
              strokes={strokes}
              tool={drawTool}
              color={strokeColor}
              onStrokeComplete={completeStroke}
              onTextEditingChange={holdCommit}
            />
          )}
          <MediaVolumeSync videoRef={videoRef} videoReady={hasPicture} sourceKey={sourceKey} />
        </MarkedPicture>
      )}
      {hasPicture && <WritebackBanner streamId={fileRoomId} />}
      {buffering && hasPicture && !hasFailed && (
        <StageCover
          text="Buffering, please wait…"
          isTransparent={!buffering.isIngesting}
          isLong={buffering.isIngesting}
          delayMs={buffering.delayMs ?? coverDelayMs}
        />
      )}
      {state === "loading" &&
        (needsTap ? (
          <TapToPlayCover onTap={() => void playOnTap()} />
        ) : (
          <StageCover text="Loading remote stream…" delayMs={coverDelayMs} />
        ))}
    </>
  );
});
