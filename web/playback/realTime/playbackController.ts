import { clamp } from "../../lib/numbers";
import { EngineLoop } from "../engine/engineLoop";
import {
  type PlaybackEngineCommand,
  type PlaybackEngineEffect,
  type PlaybackEngineSnapshot,
  type PlaybackEngineState,
  type PlaybackEngineView,
  playbackView,
} from "../engine/reducer/engineState";
import {
  clampBeforeEnd,
  DEFAULT_FRAME_DURATION,
  type FrameDurations,
  type FrameTime,
  frameIndexAt,
  frameIndexFloor,
  isWithinHalfFrame,
} from "../sync/frameMath";
import type { PlaybackControls } from "../sync/playbackState";
import type { WebrtcFilePort } from "./webrtcFilePort";

const SAMPLE_INTERVAL_MS = 100;
const SEEK_FALLBACK_MS = 3000;
/** Frames from before a seek may still follow the one that closed it. */
const SAMPLES_SKIPPED_AFTER_SEEK = 5;
/** Two readings this close show the same frame. */
const STILL_SECONDS = 0.015;
/** Measured durations hold for a frame this close to where they were taken. */
const SAME_FRAME_SECONDS = 0.002;
/** The first frames after a presenter's seek may already carry the new time, but still show the old frame. */
const REPAINT_MS = 1000;

export interface WebrtcControllerInput {
  port: WebrtcFilePort;
  enterPausedOverlay(): void;
  exitPausedOverlay(options?: { seek: true }): void;
  /** Repaints the overlay from the live video. Returns whether it did. */
  refreshPausedOverlay(): boolean;
  /** Null unless the room's record is paused or ended. */
  recordPausedAt(): number | null;
  displayedFrame(): FrameTime | null;
  /** As the presenter last measured them. */
  frameDurations(): FrameDurations | null;
  /** Of the frame that the element holds: null without a frame, undefined when it can't be told. */
  heldFramePts(): number | null | undefined;
}

/** `view` and `state` are those of the moment at which they are read. */
export interface PlaybackController {
  controller: PlaybackControls;
  readonly view: PlaybackEngineView;
  readonly state: PlaybackEngineState;
  hydrate(snapshot: PlaybackEngineSnapshot | null): void;
  frame(pts: number): void;
  dispatch(command: PlaybackEngineCommand): void;
  /** Returns the unsubscribe function. */
  subscribe(listener: () => void): () => void;
}

/**
 * Runs the playback engine for a file that arrives as live video. There is no local player to drive: the
 * engine tells the room, covers the video while it is paused, and learns its position from the frames shown.
 */
export function runPlaybackController(input: WebrtcControllerInput, signal: AbortSignal): PlaybackController {
  const { port } = input;
  const engine = new EngineLoop("webrtc", runEffect);
  const landing = watchLanding(input);
  let seekFallback: ReturnType<typeof setTimeout> | undefined;

  function runEffect(effect: PlaybackEngineEffect): void {
    if (effect.e === "wsControl") port.sendControl(effect);
    else if (effect.e === "video.play") input.exitPausedOverlay();
    else if (effect.e === "video.seekElement" || effect.e === "hls.seek")
      input.exitPausedOverlay({ seek: true });
    else if (effect.e === "video.pause" && !effect.afterSeek) {
      input.enterPausedOverlay();
      landing.forgetRefresh();
    } else if (effect.e === "arm") {
      clearTimeout(seekFallback);
      seekFallback = setTimeout(() => {
        const { seek, anchor } = engine.state;
        const at = seek.kind === "none" ? anchor.assetTime : seek.target;
        engine.dispatch({ t: "seekResolved", at, fallback: true });
      }, SEEK_FALLBACK_MS);
    }
  }

  let wasSeeking = false;
  let samplesToSkip = 0;
  function sample(): void {
    const isSeeking = engine.state.seek.kind !== "none";
    if (wasSeeking && !isSeeking) samplesToSkip = SAMPLES_SKIPPED_AFTER_SEEK;
    wasSeeking = isSeeking;
    const reading = port.readPTS();
    if (!reading) return;
    landing.check(reading.pts, engine.state);
    if (!isSeeking && samplesToSkip > 0) samplesToSkip -= 1;
    else engine.dispatch(reading);
  }

  port.onSeed((command) => engine.dispatch(command));
  const sampler = setInterval(sample, SAMPLE_INTERVAL_MS);
  signal.addEventListener("abort", () => {
    clearInterval(sampler);
    clearTimeout(seekFallback);
  });

  const controller: PlaybackControls = {
    play: () => engine.dispatch({ t: "play" }),
    pause: () => engine.dispatch({ t: "pause" }),
    seek: (to) => engine.dispatch({ t: "seek", to }),
    forward: (to) => engine.dispatch({ t: "forward", to }),
    previous: (to) => engine.dispatch({ t: "previous", to }),
    loop: (on) => engine.dispatch({ t: "loop", on }),
  };
  return {
    controller,
    get view() {
      return playbackView(engine.state);
    },
    get state() {
      return engine.state;
    },
    hydrate: (snapshot) => engine.dispatch({ t: "hydrate", snapshot }),
    frame: (pts) => engine.dispatch({ t: "frame", pts }),
    dispatch: (command) => engine.dispatch(command),
    subscribe: (listener) => engine.subscribe(listener),
  };
}

export function displayPositionOf({ seek, anchor, media }: PlaybackEngineState): number {
  if (seek.kind !== "none") return seek.target;
  return clamp(anchor.assetTime, 0, media.duration > 0 ? media.duration : Number.POSITIVE_INFINITY);
}

/**
 * The overlay of a pause shows whatever frame this viewer had at that moment. Once the presenter's player rests
 * on the room's frame and that frame has arrived, this repaints the overlay with it, and again now and then.
 */
function watchLanding(input: WebrtcControllerInput) {
  let lastPts: number | null = null;
  let refreshed: { pts: number; atMs: number } | null = null;
  let lastLine = "";

  function check(pts: number, { intent, seek, anchor, media }: PlaybackEngineState): void {
    const isStill = lastPts !== null && Math.abs(lastPts - pts) <= STILL_SECONDS;
    lastPts = pts;
    if (intent.play || seek.kind !== "none") {
      refreshed = null;
      return;
    }
    const isFresh =
      refreshed &&
      Math.abs(refreshed.pts - pts) <= STILL_SECONDS &&
      performance.now() - refreshed.atMs < REPAINT_MS;
    if (!isStill || isFresh) return;

    const displayed = input.displayedFrame();
    const fps = displayed?.fps;
    const durations = input.frameDurations();
    const frameDuration = fps ? 1 / fps : (durations?.prev ?? durations?.next ?? DEFAULT_FRAME_DURATION);
    // A file that has ended is anchored at its duration, where no frame begins.
    const target = clampBeforeEnd(input.recordPausedAt() ?? anchor.assetTime, media.duration, frameDuration);
    const frameDurationsAt = (time: number) =>
      durations && Math.abs(durations.at - time) <= SAME_FRAME_SECONDS ? durations : {};
    const showsTarget = (time: number) =>
      fps
        ? frameIndexFloor(target, fps) === frameIndexAt(time, fps)
        : isWithinHalfFrame(target, time, frameDurationsAt(time), frameDuration);

    const held = input.heldFramePts();
    const isHeld = held === undefined || (held !== null && showsTarget(held));
    const obstacle = showsTarget(pts)
      ? !isHeld && "held frame not the paused one"
      : "displayed frame not the paused one";
    const reason = obstacle || "refresh";
    const heldText = held === undefined ? "unknown" : (held?.toFixed(3) ?? "none");
    const line = `[landing] ${reason}: target ${target.toFixed(3)} displayed ${pts.toFixed(3)} held ${heldText} fps ${fps || "-"}`;
    if (line !== lastLine) console.debug(line);
    lastLine = line;
    // Without the displayed frame the reading is that of a received one, which has yet to be shown.
    if (!obstacle && input.refreshPausedOverlay() && displayed) refreshed = { pts, atMs: performance.now() };
  }

  return {
    check,
    forgetRefresh() {
      refreshed = null;
    },
  };
}
