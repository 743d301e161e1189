import { listen } from "../../../lib/listen";
import { frameDurationOr } from "./pausePositionTracker";
import { PAUSE_SEEK_CONSTANTS } from "./pauseSeekConstants";
import { createSeekRevertGuard } from "./seekRevertGuard";

interface PausedFrameWatch {
  target: number;
  seeked: boolean;
  /** This seek is the watcher's own second try. */
  retry: boolean;
  /** Media time of the last presented frame. */
  seen: number | null;
}

interface PausedFrameDeps {
  frameDuration(): number;
  /** The element time that the engine expects, or null. */
  expectedPosition?(): number | null;
}

/**
 * A seek of a paused element sometimes presents no frame. This repeats such a seek once, and guards every
 * seek against being reverted. Returns the dispose function.
 */
export function watchPausedFrame(element: HTMLVideoElement, deps: PausedFrameDeps): () => void {
  const revertGuard = createSeekRevertGuard(element, { expected: deps.expectedPosition });
  const frameDuration = () => frameDurationOr(deps.frameDuration());
  let watch: PausedFrameWatch | null = null;
  let ownTarget: number | null = null;
  let frameRequest: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function settle(): void {
    watch = null;
    clearTimeout(timer);
    if (frameRequest !== undefined) element.cancelVideoFrameCallback(frameRequest);
    frameRequest = undefined;
  }

  function onFrame(_now: number, { mediaTime }: VideoFrameCallbackMetadata): void {
    frameRequest = undefined;
    if (!watch) return;
    const { target, seeked, seen } = watch;
    watch.seen = mediaTime;
    const isMovingOn = seen !== null && seen > target && mediaTime > seen;
    const isPlayingPast =
      seeked &&
      !element.paused &&
      mediaTime > target &&
      (mediaTime - target <= PAUSE_SEEK_CONSTANTS.playingOvershootSeconds || isMovingOn);
    if (Math.abs(target - mediaTime) < frameDuration() || isPlayingPast) settle();
    else frameRequest = element.requestVideoFrameCallback(onFrame);
  }

  function onNoFrame(): void {
    if (!watch || !element.paused) return;
    const { target, retry, seen } = watch;
    settle();
    const at = `${target.toFixed(3)} s`;
    const last = seen === null ? "none" : `${seen.toFixed(4)} s`;
    if (retry) {
      console.debug(`[paused-frame] still no frame at ${at} after the re-seek (last presented ${last})`);
      return;
    }
    ownTarget = target + PAUSE_SEEK_CONSTANTS.reseekNudgeFrames * frameDuration();
    console.debug(
      `[paused-frame] no frame at ${at} presented (last ${last}) — re-seeking ${ownTarget.toFixed(4)}`,
    );
    element.currentTime = ownTarget;
  }

  function awaitFrame(): void {
    if (!watch?.seeked || !element.paused) return;
    clearTimeout(timer);
    timer = setTimeout(onNoFrame, PAUSE_SEEK_CONSTANTS.frameWaitMs);
  }

  const stopListening = listen(element, {
    seeking() {
      revertGuard.onSeeking();
      if (!element.requestVideoFrameCallback) return;
      clearTimeout(timer);
      const target = element.currentTime;
      const retry =
        ownTarget !== null && Math.abs(target - ownTarget) <= PAUSE_SEEK_CONSTANTS.ownReseekSeconds;
      ownTarget = null;
      watch = { target, seeked: false, retry, seen: null };
      frameRequest ??= element.requestVideoFrameCallback(onFrame);
    },
    seeked() {
      if (watch) watch.seeked = true;
      awaitFrame();
    },
    pause: awaitFrame,
    emptied() {
      revertGuard.cancel();
      settle();
    },
  });

  return () => {
    stopListening();
    revertGuard.dispose();
    settle();
  };
}
