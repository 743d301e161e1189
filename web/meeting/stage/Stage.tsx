import { type Ref, useCallback, useEffect, useImperativeHandle, useRef } from "react";
import { keepScreenOn, keepScreenOnFor, PAUSED_FILM_LIMIT_MS } from "../../platform/keepScreenOn";
import type { RoomWatermark } from "../../realtime/events/streams";
import {
  isOwnRoomShownAtom,
  isStageUnreachableAtom,
  meetingPermissionsAtom,
  type StageNoticeKind,
  stageRoomAtom,
  watchBlockAtom,
} from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import type { WatchBlockReason } from "../../stores/streamRefusals";
import { onDemand } from "../../ui/onDemand";
import { useFrameInterval } from "../../webrtc/frames/useFrameInterval";
import { DrawingOverlay, type DrawingOverlayHandle } from "../annotations/DrawingOverlay";
import { showInterruptedText } from "../annotations/showInterruptedText";
import type { StrokeManager } from "../annotations/strokeManager";
import { useDAMStrokesOnReady } from "../annotations/useDAMStrokesOnReady";
import type { DrawingTool, StrokeStyle } from "../annotations/useDrawingControls";
import { type StrokeDraft, useStageDrawing } from "../annotations/useStageDrawing";
import { useAnnotationWriteback } from "../annotations/writeback/useAnnotationWriteback";
import { useWritebackProvider, WritebackBanner } from "../annotations/writeback/WritebackBanner";
import { tellStage } from "../streams/streamsState";
import { BlockScreen } from "./BlockScreen";
import { MarkedPicture } from "./MarkedPicture";
import { MediaVolumeSync } from "./MediaVolumeSync";
import { LOADING_STREAM_TEXT, StageCover } from "./StageCover";
import type { PausedFrameControls, StageSource, StageSourceInput } from "./stageSource";
import { decideStageState, useStageState } from "./stageState";
import { TapToPlayCover } from "./TapToPlayCover";
import { unseenFileAtom } from "./unseenFile";
import { useIOSTapToPlay } from "./useIOSTapToPlay";
import { useWatchSession } from "./useWatchSession";
import type { WatchSession } from "./watchSession";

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

/** The same for all kinds of sources. */
export interface StageProps<Client> extends StageSourceInput<Client>, StrokeStyle {
  watermark: RoomWatermark | undefined;
  /** Null unless the viewer is drawing. */
  drawTool: DrawingTool | null;
  session: WatchSession;
  ref: Ref<MainVideoHandle>;
}

const NOTICE_KINDS: Record<WatchBlockReason, StageNoticeKind> = {
  guest_access: "sign-in",
  forensic_guest: "sign-in",
  drm_check_failed: "try-again",
  hardware_drm_unsupported: "other-browser",
};

const UnseenFileBar = onDemand(() => import("./UnseenFileBar"));
const UnsavedMarksNotice = onDemand(() => import("../annotations/writeback/UnsavedMarksNotice"));

/** For sources that are not a live picture of a file. */
const NOTHING_TO_FREEZE: PausedFrameControls = {
  freezeAtPausePress: () => false,
  enterPausedOverlay() {},
  enterPausedOverlayAtNextFrame: (onShown) => onShown?.(null),
  freezeForStep() {},
  exitPausedOverlay() {},
};

function useScreenKeptOn(hasPicture: boolean, isPaused: boolean, strokes: StrokeManager): void {
  useEffect(() => {
    if (!hasPicture) return;
    if (!isPaused) return keepScreenOn();
    const { renew, end } = keepScreenOnFor(PAUSED_FILM_LIMIT_MS);
    const unsubscribe = strokes.onStrokesChanged(renew);
    return () => {
      unsubscribe();
      end();
    };
  }, [hasPicture, isPaused, strokes]);
}

/** Shows a source, or the reason why there is none, with the covers, marks and reports that all kinds share. */
export function Stage({
  source,
  meetingId,
  videoRef,
  stream,
  watermark,
  showOverlay,
  drawTool,
  strokeColor,
  strokeWidth,
  strokeTTL,
  session,
  ref,
}: StageProps<unknown> & { source: StageSource }) {
  const { roomId } = stream;
  const { hasPicture, hasFailed, buffering, sourceKey, coverDelayMs, playhead, annotatedFile } = source;

  const { canPinStream } = useAtomValue(meetingPermissionsAtom);
  const isFileUnseen = useAtomValue(unseenFileAtom) !== null;
  const watchBlock = useAtomValue(watchBlockAtom);
  const block = watchBlock?.roomId === roomId ? watchBlock : null;
  useEffect(() => {
    if (!hasPicture) return;
    sharedStore.set(watchBlockAtom, (held) => (held?.roomId === roomId ? null : held));
    tellStage({ type: "reachable" });
  }, [hasPicture, roomId]);

  const blockedBy = block ? NOTICE_KINDS[block.reason] : source.blockedBy;
  const state = decideStageState({ ...source, isBlocked: blockedBy !== undefined });
  const isTooSlow = hasPicture && !hasFailed && buffering?.isTooSlow === true && !buffering.isIngesting;
  const isUnreachable = useAtomValue(isStageUnreachableAtom);
  useStageState(
    roomId,
    state,
    blockedBy ?? (isUnreachable ? "check-connection" : isTooSlow ? "slow-connection" : undefined),
  );
  useWatchSession(session, source.watched && { ...source.watched, meetingId, roomId }, hasPicture);
  const { showIOSOverlay, handleIOSInteraction } = useIOSTapToPlay({
    videoRef,
    showLoading: state === "loading" && source.hasVideo !== false,
    resetKey: sourceKey,
    shouldRemainPaused: source.isPaused,
  });

  const isOwnRoom = useAtomValue(isOwnRoomShownAtom);
  const { strokes, drawingEnabled, handleStrokeComplete, handleClearAll } = useStageDrawing({
    roomId: meetingId,
    videoRoomId: roomId,
    enableDrawing: drawTool !== null,
    strokeColor,
    strokeWidth,
    strokeTTL,
  });
  useScreenKeptOn(hasPicture, source.isPaused, strokes);
  const isDAM = annotatedFile !== undefined;
  const overlayRef = useRef<DrawingOverlayHandle>(null);
  useDAMStrokesOnReady({ videoRef, overlayRef, isDAM: isDAM && hasPicture, videoRoomId: roomId });
  const provider = useWritebackProvider(roomId, isDAM && hasPicture);
  const { onLocalStroke, keepInterrupted, holdCommit, holdForLine, cancelPending } = useAnnotationWriteback({
    videoRoomId: roomId,
    isDAM,
    assetId: annotatedFile?.assetId,
    videoRef,
    getMediaTimeSec: () => playhead?.getCurrentTime() ?? videoRef.current?.currentTime ?? 0,
    isCaptureBlocked: stream.forensicWatermarkEnabled === true || annotatedFile?.isProtected === true,
    isSaved: Boolean(provider),
    isDrawing: drawingEnabled,
  });
  const completeStroke = (draft: StrokeDraft) => {
    const stroke = handleStrokeComplete(draft);
    onLocalStroke(stroke);
    return stroke;
  };
  const interrupt = (draft: StrokeDraft) => {
    // The presenter's page saves nothing once the presentation has ended.
    const isSent =
      sharedStore.get(meetingPermissionsAtom).canDraw &&
      keepInterrupted(draft) &&
      sharedStore.get(stageRoomAtom).shown !== null;
    if (draft.text) showInterruptedText(draft.text, isSent);
  };
  const clearDrawings = useCallback(() => {
    cancelPending();
    handleClearAll();
  }, [cancelPending, handleClearAll]);
  const { getFrameIntervalSeconds } = useFrameInterval({ videoRef, videoReady: hasPicture });
  const pausedFrame = source.pausedFrame ?? NOTHING_TO_FREEZE;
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
      ...pausedFrame,
    }),
    [videoRef, getFrameIntervalSeconds, clearDrawings, playhead, pausedFrame],
  );

  if (block) {
    return (
      <>
        <BlockScreen block={block} />
        {isFileUnseen && <UnseenFileBar isHidden={!showOverlay} />}
      </>
    );
  }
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
              ref={overlayRef}
              videoRef={videoRef}
              strokes={strokes}
              tool={drawTool}
              color={strokeColor}
              onStrokeComplete={completeStroke}
              onMarkInterrupted={interrupt}
              onTextEditingChange={holdCommit}
              onLineDrawingChange={holdForLine}
            />
          )}
          <MediaVolumeSync
            videoRef={videoRef}
            videoReady={hasPicture}
            sourceKey={sourceKey}
            isSilent={source.isPerhapsOver}
          />
        </MarkedPicture>
      )}
      {hasPicture && (
        <WritebackBanner provider={provider} isUnderStrip={canPinStream && showOverlay && !drawingEnabled} />
      )}
      {hasPicture && isOwnRoom && (
        <UnsavedMarksNotice strokes={strokes} savedTo={provider} damType={stream.damMetadata?.damType} />
      )}
      {source.needsGesture && !hasFailed && (
        <TapToPlayCover
          isTransparent={hasPicture}
          onTap={() => void videoRef.current?.play().catch(() => {})}
        />
      )}
      {source.isPerhapsOver && hasPicture && <StageCover text={LOADING_STREAM_TEXT} />}
      {buffering && hasPicture && !hasFailed && !source.isPerhapsOver && (
        <StageCover
          text="Buffering, please wait…"
          reason={isTooSlow ? "Your connection is too slow for this film." : undefined}
          isTransparent={!buffering.isIngesting}
          isLong={buffering.isIngesting}
          delayMs={buffering.delayMs ?? coverDelayMs}
        />
      )}
      {state === "loading" &&
        !source.needsGesture &&
        (showIOSOverlay ? (
          <TapToPlayCover onTap={() => void handleIOSInteraction()} />
        ) : (
          <StageCover text={LOADING_STREAM_TEXT} delayMs={coverDelayMs} />
        ))}
    </>
  );
}
