import { useMemo, useRef } from "react";
import { capturePressedImage, pressedPictureOf } from "../../../playback/controls/pause/pressedFrames";
import { usePausedFrameOverlay } from "../../../playback/controls/pause/usePausedFrameOverlay";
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
    playback,
    toneMapStillRef,
  });

  const pausedFrame = useMemo<PausedFrameControls>(
    () => ({
      freezeAtPausePress() {
        const picture = pressedPictureOf(roomId);
        if (picture) overlay.enterPausedOverlay(picture);
        return picture !== null;
      },
      enterPausedOverlayAtNextFrame() {
        const image = capturePressedImage(roomId);
        if (image) overlay.enterPausedOverlay(image);
        else overlay.enterPausedOverlayAtNextFrame();
      },
      freezeForStep: () => void overlay.freezeForStep(pressedPictureOf(roomId)),
      exitPausedOverlay: () => overlay.exitPausedOverlay(),
    }),
    [overlay, roomId],
  );

  const Binder = useOnDemand(loadBinder, reported !== null).loaded?.WebrtcFilePlaybackBinder;
  return {
    view: playback && (
      <>
        <canvas
          ref={pausedCanvasRef}
          hidden
          data-paused-frame
          className="pointer-events-none absolute inset-0 size-full object-contain"
        />
        {Binder && (
          <Binder
            roomId={roomId}
            overlay={overlay}
            videoRef={videoRef}
            seekBar={{ disabled: !hasPicture, readOnly: lacksPlaybackControl, isHidden: !showOverlay }}
          />
        )}
      </>
    ),
    isSeeking: playback?.isBuffering === true,
    isPaused: playback?.isPlaying === false,
    pausedFrame,
    toneMapStillRef,
  };
}
