import { useMemo, useRef } from "react";
import {
  capturePressedImage,
  currentElementFramePts,
  pressedPictureOf,
} from "../../../playback/controls/pause/pressedFrames";
import { usePausedFrameOverlay } from "../../../playback/controls/pause/usePausedFrameOverlay";
import { playbackRegistry } from "../../../playback/sync/playbackRegistry";
import { webrtcFilePlaybackStateAtom } from "../../../playback/sync/playbackState";
import { useAtomValue } from "../../../stores/sharedStore";
import { useOnDemand } from "../../../ui/onDemand";
import { lacksPlaybackControlAtom } from "../../controlRequests/playbackRights";
import type { JanusViewerClient } from "../../live/janusViewerClient";
import type { ToneMapStill } from "../hdr/ToneMappedVideoView";
import { usePlaybackClientKind } from "../playbackClientKind";
import type { PausedFrameControls, StageSourceInput } from "../stageSource";

const loadBinder = () => import("../../../playback/realTime/WebrtcFilePlaybackBinder");

/** What a live stream gains when its source is a file. */
export function useRealTimeFile(
  { videoRef, client, stream, showOverlay }: StageSourceInput<JanusViewerClient>,
  hasPicture: boolean,
) {
  const { roomId } = stream;
  const { webrtcPlaybackState, isWebRTCFileStream } = usePlaybackClientKind(client);
  const reported = isWebRTCFileStream ? webrtcPlaybackState : null;
  const lacksPlaybackControl = useAtomValue(lacksPlaybackControlAtom);
  const followed = useAtomValue(webrtcFilePlaybackStateAtom);
  const playback =
    reported && (followed?.roomId === roomId ? { ...followed, duration: reported.duration } : reported);
  const toneMapStillRef = useRef<ToneMapStill>(null);
  const { overlay, pausedCanvasRef } = usePausedFrameOverlay({
    videoRef,
    client,
    videoReady: hasPicture,
    canControlWebRTCFile: isWebRTCFileStream,
    webrtcPlaybackState: playback,
    describeFrame: () =>
      currentElementFramePts(videoRef.current, playbackRegistry.displayedFrames[roomId])?.toFixed(3),
    toneMapStillRef,
  });

  const pausedFrame = useMemo<PausedFrameControls>(
    () => ({
      freezeAtPausePress() {
        const picture = pressedPictureOf(roomId);
        if (picture) overlay.enterPausedOverlay(picture);
        return picture !== null;
      },
      enterPausedOverlay: (picture) => overlay.enterPausedOverlay(picture),
      enterPausedOverlayAtNextFrame(onShown) {
        const image = capturePressedImage(roomId);
        if (!image) return overlay.enterPausedOverlayAtNextFrame(onShown);
        overlay.enterPausedOverlay(image);
        onShown?.(null);
      },
      freezeForStep: (picture = pressedPictureOf(roomId)) => void overlay.freezeForStep(picture),
      exitPausedOverlay: () => overlay.exitPausedOverlay(),
    }),
    [overlay, roomId],
  );

  const { loaded } = useOnDemand(loadBinder, reported !== null);
  return {
    view: playback && (
      <>
        <canvas
          ref={pausedCanvasRef}
          hidden
          data-paused-frame
          className="pointer-events-none absolute inset-0 size-full object-contain"
        />
        {loaded && (
          <>
            <loaded.WebrtcFilePlaybackBinder roomId={roomId} overlay={overlay} videoRef={videoRef} />
            <loaded.WebrtcFileSeekBar
              roomId={roomId}
              disabled={!hasPicture}
              readOnly={lacksPlaybackControl}
              isHidden={!showOverlay}
            />
          </>
        )}
      </>
    ),
    isSeeking: playback?.isBuffering === true,
    isPaused: playback?.isPlaying === false,
    pausedFrame,
    toneMapStillRef,
  };
}
