import { listen } from "../../lib/listen";
import { trackFrames } from "../../platform/trackFrames";
import { wallNowMs } from "../wallClock";
import type { ClockAnchor, EngineStats } from "./decoder/pacedFrameDecoder";
import type {
  ProbedSourceMedia,
  Verdict,
  WebCodecsWorkerMessage,
  WebCodecsWorkerNotice,
} from "./decoder/workerMessages";
import { type DrawnTime, type FrameDrawnListener, type FramePath, LANDING_TIMEOUT_MS } from "./framePath";

const VERDICT_TIMEOUT_MS = 4_000;
const ANCHOR_INTERVAL_MS = 250;
const TERMINATE_AFTER_MS = 1_000;
const SEEK_TARGETS_KEPT = 32;
const SAME_TARGET_SECONDS = 0.002;
const CLOCK_EVENTS = ["play", "playing", "pause", "seeked", "ratechange", "ended", "waiting"];

interface FrameSourceOptions {
  onSourceMedia(media: ProbedSourceMedia): void;
  /** No further frames are expected. */
  onUnreadable(): void;
}

/** The page's half of the file worker: keeps it on the element's clock, and learns which frames it wrote. */
export class WebCodecsFrameSource implements FramePath {
  readonly engine = "webcodecs";
  readonly track = new trackFrames.MediaStreamTrackGenerator({ kind: "video" });
  engineStats: EngineStats | null = null;
  private readonly worker = new Worker(new URL("../workers/webCodecsFile.worker.ts", import.meta.url), {
    type: "module",
    name: "webCodecsFileWorker",
  });
  /** The worker's last write. */
  lastDrawn: { pts: number; wallMs: number } | null = null;
  onDrawn: ((wallMs: number, pts: number) => void) | null = null;
  private gen = 0;
  /** Seeks overlap, so a landing finds its waiters by its number, never by order. */
  private readonly seekTargets = new Map<number, number>();
  private readonly landedWaiters = new Set<{ target: number; settle(pts: number | null): void }>();
  private detach = () => {};
  private isDisposed = false;

  private constructor(private readonly video: HTMLVideoElement) {}

  /** Resolves with null when the browser or the file rules this path out. */
  static async create(file: File, video: HTMLVideoElement, targetFps: number, options: FrameSourceOptions) {
    if (!["Worker", "VideoDecoder", "MediaStreamTrackGenerator"].every((name) => name in globalThis))
      return null;
    let source: WebCodecsFrameSource | undefined;
    try {
      source = new WebCodecsFrameSource(video);
      const verdict = await source.open(file, targetFps, options);
      if (verdict.ok) {
        console.info(`[WebFilePlayer] WebCodecs engine: ${verdict.codec} ${verdict.width}x${verdict.height}`);
        source.attach();
        return source;
      }
      console.info(`[WebFilePlayer] WebCodecs engine not used: ${verdict.reason}`);
    } catch (error) {
      console.warn("[WebFilePlayer] WebCodecs engine unavailable:", error);
    }
    source?.dispose();
    return null;
  }

  drawnTime(): DrawnTime {
    const { lastDrawn } = this;
    return lastDrawn ? { time: lastDrawn.pts, kind: "pts" } : { time: this.video.currentTime, kind: "time" };
  }

  setFrameDrawnListener(listener: FrameDrawnListener | null): void {
    this.onDrawn = listener && ((wallMs, pts) => listener({ wallMs, time: pts, kind: "pts" }));
  }

  setDrawPort(port: MessagePort): void {
    this.post({ type: "draw-port", port }, [port]);
  }

  seek(time: number): void {
    this.video.currentTime = time;
  }

  landOn(target: number): Promise<number | null> {
    const landed = this.waitLanded(target, LANDING_TIMEOUT_MS);
    this.seek(target);
    return landed;
  }

  /** Resolves with the pts of the frame that a seek to `target` lands on, or null when none came in time. */
  waitLanded(target: number, timeoutMs: number): Promise<number | null> {
    return new Promise((resolve) => {
      const settle = (pts: number | null) => {
        clearTimeout(timer);
        this.landedWaiters.delete(waiter);
        resolve(pts);
      };
      const waiter = { target, settle };
      const timer = setTimeout(() => settle(null), timeoutMs);
      this.landedWaiters.add(waiter);
    });
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.detach();
    for (const waiter of this.landedWaiters) waiter.settle(null);
    this.post({ type: "dispose" });
    setTimeout(() => this.worker.terminate(), TERMINATE_AFTER_MS);
    this.track.stop();
  }

  private open(
    file: File,
    targetFps: number,
    { onSourceMedia, onUnreadable }: FrameSourceOptions,
  ): Promise<Verdict> {
    return new Promise((resolve) => {
      setTimeout(() => resolve({ ok: false, reason: "timeout" }), VERDICT_TIMEOUT_MS);
      this.worker.onerror = () => resolve({ ok: false, reason: "worker failed" });
      this.worker.onmessage = ({ data }: MessageEvent<WebCodecsWorkerNotice>) => {
        if (data.type === "unreadable") return onUnreadable();
        if (data.type !== "ready") return this.onMessage(data);
        if (data.sourceMedia) onSourceMedia(data.sourceMedia);
        resolve(data);
      };
      const { writable } = this.track;
      // The container can stretch the picture, which the decoder doesn't see.
      const displaySize = { width: this.video.videoWidth, height: this.video.videoHeight };
      this.post({ type: "init", file, writable, targetFps, anchor: this.anchor(), displaySize }, [writable]);
    });
  }

  private attach(): void {
    const postClock = () => this.post({ type: "clock", anchor: this.anchor() });
    const unlisten = listen(this.video, {
      ...Object.fromEntries(CLOCK_EVENTS.map((name) => [name, postClock])),
      seeking: () => {
        const anchor = this.anchor();
        this.gen += 1;
        this.seekTargets.set(this.gen, anchor.mediaTime).delete(this.gen - SEEK_TARGETS_KEPT);
        this.post({ type: "seek", gen: this.gen, anchor });
      },
    });
    const timer = setInterval(() => this.video.paused || postClock(), ANCHOR_INTERVAL_MS);
    this.detach = () => {
      clearInterval(timer);
      unlisten();
    };
    postClock();
  }

  private onMessage(notice: WebCodecsWorkerNotice): void {
    if (this.isDisposed) return;
    if (notice.type === "drawn") {
      const { pts, wallMs } = notice;
      this.lastDrawn = { pts, wallMs };
      this.onDrawn?.(wallMs, pts);
    } else if (notice.type === "landed") {
      const target = this.seekTargets.get(notice.gen) ?? Number.NaN;
      for (const waiter of this.landedWaiters) {
        if (Math.abs(waiter.target - target) <= SAME_TARGET_SECONDS) waiter.settle(notice.pts);
      }
    } else if (notice.type === "stats") {
      this.engineStats = notice.stats;
    } else if (notice.type === "error") {
      console.warn("[WebFilePlayer] WebCodecs engine:", notice.message);
    }
  }

  private anchor(): ClockAnchor {
    const { currentTime, playbackRate, paused, ended, seeking } = this.video;
    const playing = !paused && !ended && !seeking;
    return { mediaTime: currentTime, wallMs: wallNowMs(), rate: playbackRate || 1, playing };
  }

  private post(message: WebCodecsWorkerMessage, transfer: Transferable[] = []): void {
    this.worker.postMessage(message, transfer);
  }
}
