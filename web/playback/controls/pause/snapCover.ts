import { type RefObject, useEffect, useRef } from "react";
import { listen } from "../../../lib/listen";
import { isWebKitNotChrome } from "../../../platform/platform";
import { drawVideoFrameToCanvas } from "./copyFrameToCanvas";

// WebKit presents a few more frames after a pause, and shows others while it seeks back. The cover holds the
// paused picture over the element until the element has landed on it.

const COVER_WINDOW_MS = 2000;
/** Right after a seek, the frames that follow a press are the seek's own. */
const PRESS_AFTER_SEEK_MS = 1000;
const LATE_FRAME_MS = 40;
const LANDING_TOLERANCE_SECONDS = 0.05;
const MAX_COVER_MS = 1500;
const LANDING_WITHOUT_FRAME_CALLBACKS_MS = 50;

interface SnapCoverDeps {
  enabled(): boolean;
  /** Copies the element's picture into the cover. Returns false on failure. */
  paint(): boolean;
  show(): void;
  hide(): void;
  log(text: string): void;
}

interface ShownCover {
  isForLateFrame: boolean;
  hasSeeked: boolean;
  lastFrameTime?: number;
}

const armed = new WeakSet<HTMLVideoElement>();

/** Whether a press has paused this element, and later frames will be covered. */
export const isSnapCoverArmed = (video: HTMLVideoElement): boolean => armed.has(video);

/** Returns the dispose function. */
export function attachSnapCover(video: HTMLVideoElement, deps: SnapCoverDeps): () => void {
  /** The pause that the cover holds a picture of. */
  let pause: { atMs: number; time: number } | null = null;
  let lastSeekMs = Number.NEGATIVE_INFINITY;
  let shown: ShownCover | null = null;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let frameRequest: number | undefined;

  const recentPause = () =>
    video.paused && pause && performance.now() - pause.atMs <= COVER_WINDOW_MS ? pause : null;
  const hasLanded = ({ hasSeeked, lastFrameTime = Number.NaN }: ShownCover) =>
    hasSeeked && !video.seeking && Math.abs(lastFrameTime - video.currentTime) <= LANDING_TOLERANCE_SECONDS;

  function hide(reason: string) {
    if (frameRequest !== undefined) video.cancelVideoFrameCallback(frameRequest);
    frameRequest = undefined;
    clearTimeout(hideTimer);
    if (!shown) return;
    shown = null;
    deps.hide();
    deps.log(`[paused-frame] snap cover hidden (${reason})`);
  }

  function hideAfter(delayMs: number, reason: string) {
    clearTimeout(hideTimer);
    hideTimer = setTimeout(() => hide(reason), delayMs);
  }

  function show(reason: string, isForLateFrame: boolean) {
    shown = { isForLateFrame, hasSeeked: false };
    deps.show();
    hideAfter(MAX_COVER_MS, "max");
    deps.log(`[paused-frame] snap cover shown (${reason})`);
  }

  function watchFrames() {
    frameRequest ??= video.requestVideoFrameCallback?.((_now, { mediaTime }) => {
      frameRequest = undefined;
      if (takeFrame(mediaTime)) watchFrames();
    });
  }

  /** Returns whether further frames matter. */
  function takeFrame(mediaTime: number): boolean {
    if (shown) {
      shown.lastFrameTime = mediaTime;
      if (!hasLanded(shown)) return true;
      hide("landed");
      return false;
    }
    const recent = recentPause();
    if (!recent || !armed.has(video)) return false;
    if (video.seeking) return true;
    if (performance.now() - recent.atMs > LATE_FRAME_MS) {
      show(`frame ${mediaTime.toFixed(4)} s after the pause at ${recent.time.toFixed(4)} s`, true);
    } else if (deps.paint()) {
      recent.time = video.currentTime;
    } else {
      pause = null;
      armed.delete(video);
    }
    return pause !== null;
  }

  function notePause(isPress: boolean) {
    hide("pause");
    const atMs = performance.now();
    pause = deps.enabled() && deps.paint() ? { atMs, time: video.currentTime } : null;
    armed.delete(video);
    if (!pause || !isPress || video.seeking || atMs - lastSeekMs <= PRESS_AFTER_SEEK_MS) return;
    armed.add(video);
    watchFrames();
  }

  function reset() {
    pause = null;
    hide("play");
  }

  const stopListening = listen(video, {
    "playback-pausing": () => notePause(false),
    "playback-pausing-press": () => notePause(true),
    seeking() {
      lastSeekMs = performance.now();
      if (shown?.isForLateFrame) {
        // The seek back to the pressed frame gets the whole time.
        shown = { isForLateFrame: false, hasSeeked: false };
        hideAfter(MAX_COVER_MS, "max");
      } else if (!shown && recentPause()) {
        show("snap seek", false);
      }
      if (shown) watchFrames();
    },
    seeked() {
      lastSeekMs = performance.now();
      if (!shown) return;
      shown.hasSeeked = true;
      if (hasLanded(shown)) hide("landed");
      else if (!video.requestVideoFrameCallback) hideAfter(LANDING_WITHOUT_FRAME_CALLBACKS_MS, "landed");
    },
    play: reset,
    emptied: reset,
  });
  return () => {
    hide("dispose");
    stopListening();
  };
}

/** Returns the ref for a `hidden` canvas that lies over the element. */
export function useSnapCover(videoRef: RefObject<HTMLVideoElement | null>, enabled: boolean) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const [video, canvas] = [videoRef.current, canvasRef.current];
    if (!enabled || !video || !canvas || !isWebKitNotChrome()) return;
    return attachSnapCover(video, {
      // Protected frames can't be copied.
      enabled: () => !video.mediaKeys,
      paint: () => drawVideoFrameToCanvas(video, canvas),
      show: () => canvas.removeAttribute("hidden"),
      hide: () => canvas.setAttribute("hidden", ""),
      log: console.debug,
    });
  }, [videoRef, enabled]);
  return canvasRef;
}
