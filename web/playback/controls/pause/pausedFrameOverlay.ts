import { copyElementToCanvas, copyFrameToCanvas, drawVideoFrameToCanvas } from "./copyFrameToCanvas";

const STEP_HOLD_MS = 3000;
/** A paused stream may present no further frame. */
const UNCOVERED_REFRESH_MS = 300;

interface OverlayDeps {
  getVideo(): HTMLVideoElement | null;
  getCanvas(): HTMLCanvasElement | null;
  /** Gives a copied picture the colours that the stage shows the element's frames in. */
  matchColours(canvas: HTMLCanvasElement): void;
  /** The element's current frame, for the log. */
  describeFrame(): string | undefined;
}

/**
 * Holds the paused picture of a real-time file over the element, which keeps receiving frames until the
 * presenter's player has followed.
 */
export function createPausedFrameOverlay({ getVideo, getCanvas, matchColours, describeFrame }: OverlayDeps) {
  /** The overlay is meant to be up, even while it is uncovered for a refresh. */
  let isEntered = false;
  let wasPlaying: boolean | undefined;
  let stepHold: ReturnType<typeof setTimeout> | undefined;
  let cancelRefresh: (() => void) | undefined;

  let lastLine = "";
  function log(what: string) {
    const line = `[paused-frame] overlay ${what} (element frame ${describeFrame() ?? "?"})`;
    // A paused frame is repainted about once a second.
    if (line !== lastLine) console.debug(line);
    lastLine = line;
  }
  const pausedFrameVisible = () => getCanvas()?.hidden === false;
  const setVisible = (visible: boolean) => getCanvas()?.toggleAttribute("hidden", !visible);

  function endStepHold() {
    clearTimeout(stepHold);
    stepHold = undefined;
  }

  function endRefresh() {
    cancelRefresh?.();
    cancelRefresh = undefined;
  }

  function leave(what?: string) {
    endStepHold();
    endRefresh();
    isEntered = false;
    setVisible(false);
    if (what) log(what);
  }

  function paint(what: string, image?: HTMLCanvasElement | null, copyElement = copyElementToCanvas): boolean {
    const [video, canvas] = [getVideo(), getCanvas()];
    if (!video || !canvas) return false;
    const isPainted = image
      ? copyFrameToCanvas(image, image.width, image.height, canvas)
      : copyElement(video, canvas);
    if (!isPainted) return false;
    matchColours(canvas);
    isEntered = true;
    setVisible(true);
    log(`painted (${what}${image ? ", the press picture" : ""})`);
    return true;
  }

  function refreshUncovered(video: HTMLVideoElement) {
    endRefresh();
    setVisible(false);
    log("uncovered (refresh)");
    const repaint = () => {
      endRefresh();
      if (isEntered) paint("uncovered refresh", null, drawVideoFrameToCanvas);
    };
    let frameRequest: number | undefined;
    const animationFrame = requestAnimationFrame(() => {
      frameRequest = video.requestVideoFrameCallback?.(repaint);
    });
    const timer = setTimeout(repaint, UNCOVERED_REFRESH_MS);
    cancelRefresh = () => {
      cancelAnimationFrame(animationFrame);
      clearTimeout(timer);
      if (frameRequest !== undefined) video.cancelVideoFrameCallback(frameRequest);
    };
  }

  return {
    pausedFrameVisible,

    /** Shows the given picture, or else the element's current frame. */
    enterPausedOverlay(image?: HTMLCanvasElement | null): void {
      if (image || !stepHold) paint("enter", image);
    },

    /** Calls back with the RTP timestamp of the frame that is shown. */
    enterPausedOverlayAtNextFrame(onShown?: (rtp: number | null) => void): void {
      const video = getVideo();
      const enter = (rtp?: number) => {
        const isPainted = paint(`next frame, rtp ${rtp ?? "?"}`);
        onShown?.(isPainted ? (rtp ?? null) : null);
      };
      if (video?.requestVideoFrameCallback)
        video.requestVideoFrameCallback((_now, frame) => enter(frame.rtpTimestamp));
      else enter();
    },

    exitPausedOverlay({ seek = false } = {}): void {
      if (seek && stepHold) log("kept through the seek (a step from playing)");
      else leave("exit");
    },

    /** Holds the picture for a step from playing, until the stepped frame has arrived. Returns whether it does. */
    freezeForStep(image?: HTMLCanvasElement | null): boolean {
      if (!paint("step from playing", image)) return false;
      clearTimeout(stepHold);
      stepHold = setTimeout(() => leave("step hold timed out"), STEP_HOLD_MS);
      return true;
    },

    /**
     * Repaints an overlay that is up. With `uncover` it first hides, for browsers that present no frames in a
     * covered element. Returns whether it did anything.
     */
    refreshPausedOverlay({ uncover = false } = {}): boolean {
      const video = getVideo();
      if (!video || (!pausedFrameVisible() && !cancelRefresh)) return false;
      endStepHold();
      if (uncover) refreshUncovered(video);
      else paint("refresh", null, drawVideoFrameToCanvas);
      return true;
    },

    followPlayback({ isPlaying, isBuffering }: { isPlaying: boolean; isBuffering: boolean }): void {
      const hasResumed = isPlaying && wasPlaying === false;
      wasPlaying = isPlaying;
      // A press or a step enters the overlay while the room still plays.
      if (hasResumed || !isEntered) leave();
      else if (!isPlaying && isBuffering && !stepHold) leave("dropped (buffering)");
      else if (!isPlaying && !isBuffering && !pausedFrameVisible() && !cancelRefresh) paint("settled paused");
    },

    /** The picture no longer belongs to what the element shows. */
    clear(cause?: string): void {
      const wasEntered = isEntered;
      leave();
      const canvas = getCanvas();
      if (canvas) canvas.width = 0;
      if (wasEntered) log(cause ? `${cause} cleared` : "cleared");
    },
  };
}

export type PausedFrameOverlay = ReturnType<typeof createPausedFrameOverlay>;
