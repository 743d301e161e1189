import { delay } from "../../lib/delay";
import { listen } from "../../lib/listen";
import { trackFrames } from "../../platform/trackFrames";
import { frameIndexAt, frameIndexFloor } from "../../playback/sync/frameMath";
import { wallNowMs } from "../wallClock";
import {
  type DrawnTime,
  type FrameDrawnListener,
  type FramePath,
  LANDING_TIMEOUT_MS,
  mountOffscreenToPreventSuspend,
} from "./framePath";

const MAX_CAPTURE_FPS = 60;
const SEEKED_TIMEOUT_MS = 2_000;
const FRAME_AFTER_SEEKED_MS = 300;
const NEAR_TARGET_SECONDS = 0.1;
const PRESENTED_FRESH_MS = 150;
const FRAME_CALLBACK_OWNS_MS = 250;
/** WebKit drops a seek that follows a pause at once, and presents nothing for one to where it stands. */
const WEBKIT_PAUSE_SETTLE_MS = 100;
const WEBKIT_RESEEK_SECONDS = 0.002;

type CapturableVideo = HTMLVideoElement & { captureStream?(): MediaStream };

/**
 * Draws the element onto a captured canvas, for the files and browsers that the worker can't serve.
 *
 * Frame callbacks name each frame's time, so they draw while frames are stamped and the page is visible.
 * Otherwise the track processor draws, which goes on in a hidden tab. Animation frames and a timer fill in.
 */
export class CanvasFramePath implements FramePath {
  readonly engine = "canvas";
  readonly track: MediaStreamTrack;
  private readonly canvas = document.createElement("canvas");
  private readonly context: CanvasRenderingContext2D;
  private readonly fileFps: number;
  private readonly hasFrameCallbacks: boolean;
  private readonly keepAliveTimer: ReturnType<typeof setInterval>;
  private readonly unlisten: () => void;
  private listener: FrameDrawnListener | null = null;
  private ptsTrackerHandle = 0;
  private frameReader: ReadableStreamDefaultReader<VideoFrame> | null = null;
  /** Set while the processor owns the drawing; kept open so that it can be drawn again. */
  private lastFrame: VideoFrame | null = null;
  private presented: { pts: number; atMs: number } | null = null;
  /** The time of the frame on the canvas. */
  private drawn: DrawnTime | null = null;
  /** What the canvas shows after a seek while paused; null from the next play on. */
  private pausedOn: DrawnTime | null = null;
  private pausedSeekGen = 0;
  private isLanding = false;
  private isDisposed = false;

  constructor(
    private readonly video: CapturableVideo,
    { targetFps, fileFps }: { targetFps: number; fileFps: number },
  ) {
    this.fileFps = fileFps;
    this.canvas.width = video.videoWidth || 1280;
    this.canvas.height = video.videoHeight || 720;
    const context = this.canvas.getContext("2d", { alpha: false });
    if (!context) throw new Error("[WebFilePlayer] Canvas 2d context unavailable");
    // Where a film is transparent it is black, and not what earlier frames have left there.
    context.globalCompositeOperation = "copy";
    this.context = context;
    const captureFps = Math.max(Math.min(MAX_CAPTURE_FPS, Math.ceil(fileFps) || Infinity), targetFps);
    const [track] = this.canvas.captureStream(captureFps).getVideoTracks();
    if (!track) throw new Error("[WebFilePlayer] Canvas captureStream returned no video track");
    this.track = track;
    mountOffscreenToPreventSuspend(this.canvas);
    this.hasFrameCallbacks = "requestVideoFrameCallback" in video;

    this.unlisten = listen(video, {
      play: () => {
        this.pausedOn = null;
        this.isLanding = false;
        void this.startFrameProcessorPump();
      },
    });
    this.keepAliveTimer = setInterval(() => this.fillIn(), Math.max(1, Math.round(1000 / targetFps)));
    if (this.hasFrameCallbacks) this.startPtsTracker();
    this.runAnimationFramePump();
    void this.startFrameProcessorPump();
  }

  drawnTime(): DrawnTime {
    const { video, presented } = this;
    if (video.paused && this.pausedOn) return this.pausedOn;
    const isFresh = presented && !video.paused && performance.now() - presented.atMs <= PRESENTED_FRESH_MS;
    return isFresh ? { time: presented.pts, kind: "pts" } : { time: video.currentTime, kind: "time" };
  }

  setFrameDrawnListener(listener: FrameDrawnListener | null): void {
    this.listener = listener;
  }

  seek(time: number): void {
    if (this.video.paused) void this.redrawAfterPausedSeek(time);
    else this.video.currentTime = time;
  }

  async landOn(time: number, { webkit }: { webkit?: boolean }): Promise<number | null> {
    if (webkit) await delay(WEBKIT_PAUSE_SETTLE_MS);
    if (this.isDisposed) return null;
    const gen = this.pausedSeekGen + 1;
    const pts = await this.redrawAfterPausedSeek(time);
    const isStillWanted = gen === this.pausedSeekGen && this.video.paused && !this.isDisposed;
    if (pts !== null || !webkit || !isStillWanted || !this.hasFrameCallbacks) return pts;
    console.debug(`[WebFilePlayer] exact pause: no frame at ${time.toFixed(3)} s, re-seeking`);
    return this.redrawAfterPausedSeek(time + WEBKIT_RESEEK_SECONDS);
  }

  dispose(): void {
    this.isDisposed = true;
    this.unlisten();
    if (this.hasFrameCallbacks) this.stopPtsTracker();
    clearInterval(this.keepAliveTimer);
    this.frameReader?.cancel().catch(() => {});
    this.keepFrame(null);
    this.track.stop();
    this.canvas.remove();
  }

  /** Until the new frame is there, the canvas and its reported time both stay on the old one. */
  private async redrawAfterPausedSeek(time: number): Promise<number | null> {
    const gen = ++this.pausedSeekGen;
    // The element's own time can already be a frame ahead of the canvas.
    this.pausedOn ??= this.drawn ?? this.drawnTime();
    this.isLanding = true;
    const presented = this.waitForPresentedFrame(time);
    const seeked = waitForEvent(this.video, "seeked", SEEKED_TIMEOUT_MS);
    this.video.currentTime = time;
    await seeked;
    const pts = await Promise.race([presented, delay(FRAME_AFTER_SEEKED_MS).then(() => null)]);
    if (gen !== this.pausedSeekGen || !this.video.paused) return pts;
    this.isLanding = false;
    this.pausedOn =
      pts === null ? { time: this.video.currentTime, kind: "time" } : { time: pts, kind: "pts" };
    this.keepFrame(null);
    this.draw(this.video);
    return pts;
  }

  private waitForPresentedFrame(time: number): Promise<number | null> {
    if (!this.hasFrameCallbacks) return Promise.resolve(null);
    const index = frameIndexFloor(time, this.fileFps);
    // The callback of a frame from just before the seek may still come.
    const isWanted = (pts: number) =>
      index === null
        ? Math.abs(pts - time) <= NEAR_TARGET_SECONDS
        : frameIndexAt(pts, this.fileFps) === index;
    return new Promise((resolve) => {
      const check: VideoFrameRequestCallback = (_now, { mediaTime }) => {
        if (isWanted(mediaTime)) resolve(mediaTime);
        else handle = this.video.requestVideoFrameCallback(check);
      };
      let handle = this.video.requestVideoFrameCallback(check);
      setTimeout(() => {
        this.video.cancelVideoFrameCallback(handle);
        resolve(null);
      }, LANDING_TIMEOUT_MS);
    });
  }

  private draw(source: CanvasImageSource, wallMs = wallNowMs()): void {
    if (this.isDisposed) return;
    try {
      // The canvas is drawn onto itself while a seek lands: its capture needs a draw to send a frame.
      this.context.drawImage(
        this.isLanding ? this.canvas : source,
        0,
        0,
        this.canvas.width,
        this.canvas.height,
      );
    } catch {
      return;
    }
    this.reportDraw(wallMs);
  }

  private reportDraw(wallMs: number): void {
    if (!this.isLanding || !this.drawn) this.drawn = this.drawnTime();
    this.listener?.({ wallMs, ...this.drawn });
  }

  private rvfcPumpOwnsDraws(): boolean {
    const sinceFrameMs = performance.now() - (this.presented?.atMs ?? -Infinity);
    const isStamped = this.listener !== null;
    return isStamped && !this.lastFrame && !this.video.paused && sinceFrameMs <= FRAME_CALLBACK_OWNS_MS;
  }

  private stampingPrefersRvfc(): boolean {
    return this.listener !== null && !document.hidden && this.hasFrameCallbacks;
  }

  private fillIn(): void {
    if (!this.rvfcPumpOwnsDraws()) this.draw(this.lastFrame ?? this.video);
  }

  /** Notes which frame the element shows, and draws it unless the processor does. */
  private startPtsTracker(): void {
    this.ptsTrackerHandle = this.video.requestVideoFrameCallback((nowMs, { mediaTime }) => {
      this.presented = { pts: mediaTime, atMs: performance.now() };
      if (!this.lastFrame) this.draw(this.video, performance.timeOrigin + nowMs);
      this.startPtsTracker();
    });
  }

  private stopPtsTracker(): void {
    this.video.cancelVideoFrameCallback(this.ptsTrackerHandle);
  }

  private runAnimationFramePump(): void {
    if (this.isDisposed) return;
    if (!this.lastFrame) this.fillIn();
    requestAnimationFrame(() => this.runAnimationFramePump());
  }

  /** The element's capture ends with the file, so each play starts this again. */
  private async startFrameProcessorPump(): Promise<void> {
    if (this.frameReader || !("MediaStreamTrackProcessor" in globalThis)) return;
    let capture: MediaStream | undefined;
    try {
      capture = this.video.captureStream?.();
      const track = capture?.getVideoTracks()[0];
      if (track?.readyState !== "live") return;
      const reader = new trackFrames.MediaStreamTrackProcessor({ track }).readable.getReader();
      this.frameReader = reader;
      for (let read = await reader.read(); !read.done; read = await reader.read()) this.takeFrame(read.value);
    } catch (error) {
      console.debug("[WebFilePlayer] The frame processor has stopped:", error);
    } finally {
      for (const track of capture?.getTracks() ?? []) track.stop();
      this.frameReader = null;
      this.keepFrame(null);
    }
  }

  private takeFrame(frame: VideoFrame): void {
    if (this.isDisposed || this.stampingPrefersRvfc() || (this.video.paused && this.pausedOn)) {
      frame.close();
      this.keepFrame(null);
      return;
    }
    this.keepFrame(frame);
    this.draw(frame);
  }

  private keepFrame(frame: VideoFrame | null): void {
    this.lastFrame?.close();
    this.lastFrame = frame;
  }
}

/** Resolves on the event or at the timeout. */
function waitForEvent(target: EventTarget, name: string, timeoutMs: number): Promise<void> {
  return new Promise((resolve) => {
    const settle = () => {
      clearTimeout(timer);
      target.removeEventListener(name, settle);
      resolve();
    };
    const timer = setTimeout(settle, timeoutMs);
    target.addEventListener(name, settle);
  });
}
