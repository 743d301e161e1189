import type { PtsExtractNotice, PtsExtractWorkerMessage } from "./ptsExtractMessages";
import { type FrameTime, PTS_RING_SLOTS, PtsRing } from "./ptsRing";

const MAX_LOAD_RETRIES = 3;
const LOAD_RETRY_STEP_MS = 1_000;

export interface PtsTrackerCallbacks {
  onSourcePTS?(pts: number): void;
  onSourcePTSCleared?(): void;
}

type ReceiverWithTransforms = Omit<RTCRtpReceiver, "transform"> & {
  transform?: unknown;
  createEncodedStreams?(): { readable: ReadableStream; writable: WritableStream };
};

const canTransform = typeof RTCRtpScriptTransform !== "undefined";
const canPassStreams =
  typeof RTCRtpReceiver !== "undefined" && "createEncodedStreams" in RTCRtpReceiver.prototype;

const createWorker = () =>
  new Worker(new URL("./ptsExtract.worker.ts", import.meta.url), {
    type: "module",
    name: "ptsExtractWorker",
  });

let readyWorker: Worker | undefined;

/**
 * Starts the worker of the next stream, which would slow the page down while it negotiates that stream. Returns a
 * function that ends the worker if no stream has taken it.
 */
export function startWorkerAhead(): () => void {
  if (!canTransform && !canPassStreams) return () => {};
  let worker: Worker;
  try {
    worker = createWorker();
  } catch {
    // The next stream tries again, and reports the failure.
    return () => {};
  }
  readyWorker = worker;
  const drop = () => {
    if (readyWorker !== worker) return;
    readyWorker = undefined;
    worker.terminate();
  };
  worker.addEventListener("error", drop);
  return drop;
}

/** RTP times are 32-bit numbers that begin again at 0. */
const rtpDistance = (a: number, b: number) => Math.abs(((a - b + 2 ** 31 + 2 ** 32) % 2 ** 32) - 2 ** 31);

/** Knows which time of the source file each received frame of one live stream shows. */
export class PtsTracker {
  private worker: Worker | null = null;
  private receiver: ReceiverWithTransforms | null = null;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private loadFailures = 0;
  private ring: PtsRing | null = null;
  /** In place of the ring where pages get no shared memory; oldest first. */
  private recent: { rtp: number; pts: number; fps: number }[] = [];
  private lastSourcePTS: number | null = null;
  private lastDisplayedPTS: number | null = null;
  private lastDisplayedFps: number | null = null;
  private readonly hit: FrameTime = { pts: 0, fps: null };

  constructor(private readonly callbacks: PtsTrackerCallbacks = {}) {
    // Created while the page joins the room. Frames that arrive before the worker is ready are handed over by
    // Chromium in a way that loses one, and then the video freezes until the next key frame.
    try {
      this.prepareWorker();
    } catch (error) {
      console.error("[PtsTracker] Failed to prepare the PTS transform:", error);
    }
  }

  private prepareWorker(): Worker | null {
    if (!canTransform && !canPassStreams) return null;
    const worker = readyWorker ?? createWorker();
    readyWorker = undefined;
    this.worker = worker;
    worker.addEventListener("error", () => this.handleLoadFailure(worker));
    worker.addEventListener("message", ({ data }: MessageEvent<PtsExtractNotice>) => {
      if (worker === this.worker) this.handleNotice(data);
    });
    return worker;
  }

  attach(receiver: RTCRtpReceiver): void {
    clearTimeout(this.retry);
    if (this.receiver) this.detach();
    this.forgetSourceTime();
    try {
      this.connect(receiver as unknown as ReceiverWithTransforms);
    } catch (error) {
      console.error("[PtsTracker] Failed to attach PTS transform:", error);
      this.detach();
    }
  }

  private connect(receiver: ReceiverWithTransforms): void {
    const worker = this.worker ?? this.prepareWorker();
    if (!worker) return;
    this.receiver = receiver;
    const send = (request: PtsExtractWorkerMessage, transfer: Transferable[] = []) =>
      worker.postMessage(request, transfer);
    if (typeof SharedArrayBuffer !== "undefined") {
      const buffer = new SharedArrayBuffer(PtsRing.BYTES);
      this.ring = new PtsRing(buffer);
      send({ type: "init-shared", buffer });
    }
    if (canTransform) {
      receiver.transform = new RTCRtpScriptTransform(worker);
    } else if (receiver.createEncodedStreams) {
      const { readable, writable } = receiver.createEncodedStreams();
      send({ type: "init", readable, writable }, [readable, writable]);
    }
  }

  /** Without its worker a transform would hold every frame back: the video matters more than its times. */
  private handleLoadFailure(worker: Worker): void {
    if (worker !== this.worker) return;
    const { receiver } = this;
    if (!receiver) {
      this.detach();
      return;
    }
    console.warn("[PtsTracker] PTS transform worker failed to load; video passes untransformed");
    try {
      receiver.transform = null;
    } catch {
      // The receiver is gone already.
    }
    this.detach();
    this.loadFailures += 1;
    if (this.loadFailures > MAX_LOAD_RETRIES) return;
    this.retry = setTimeout(
      () => this.attach(receiver as unknown as RTCRtpReceiver),
      LOAD_RETRY_STEP_MS * this.loadFailures,
    );
  }

  private handleNotice(notice: PtsExtractNotice): void {
    if (notice.type === "started") {
      const isLate = this.receiver?.track.muted === false;
      if (isLate) this.worker?.postMessage({ type: "ask-key-frame" } satisfies PtsExtractWorkerMessage);
    } else if (notice.type === "pts") {
      const { pts, rtpTimestamp: rtp, fps = 0 } = notice;
      this.lastSourcePTS = pts;
      if (typeof rtp === "number") this.recent.push({ rtp, pts, fps });
      if (this.recent.length > PTS_RING_SLOTS) this.recent.shift();
      this.callbacks.onSourcePTS?.(pts);
    } else {
      this.forgetSourceTime();
    }
  }

  /** The next stream may carry no timestamps at all, and would then never clear those of the previous one. */
  private forgetSourceTime(): void {
    if (this.lastSourcePTS === null) return;
    this.lastSourcePTS = null;
    this.callbacks.onSourcePTSCleared?.();
  }

  private detach(): void {
    clearTimeout(this.retry);
    this.worker?.terminate();
    this.worker = null;
    this.receiver = null;
    this.ring = null;
    this.recent = [];
  }

  getLastSourcePTS(): number | null {
    return this.ring ? this.ring.latestPts() : this.lastSourcePTS;
  }

  getLastDisplayedPTS = (): number | null => this.lastDisplayedPTS;
  setLastDisplayedPTS(pts: number | null): void {
    this.lastDisplayedPTS = pts;
  }

  getLastDisplayedFps = (): number | null => this.lastDisplayedFps;
  setLastDisplayedFps(fps: number | null): void {
    this.lastDisplayedFps = fps;
  }

  /** The result is overwritten by the next look-up. */
  lookupForRtp(rtp: number): Readonly<FrameTime> | null {
    const { hit, ring } = this;
    if (ring) return ring.lookupPtsInRing(rtp, hit) ? hit : null;
    const entry = this.recent.findLast((one) => one.rtp === rtp);
    if (!entry) return null;
    hit.pts = entry.pts;
    hit.fps = entry.fps || null;
    return hit;
  }

  lookupPtsForRtp(rtp: number): number | null {
    return this.lookupForRtp(rtp)?.pts ?? null;
  }

  lookupFpsForRtp(rtp: number): number | null {
    return this.lookupForRtp(rtp)?.fps ?? null;
  }

  lookupNearestForRtp(rtp: number, tolerance: number): FrameTime | null {
    let nearest: FrameTime | null = null;
    let nearestDistance = Number.POSITIVE_INFINITY;
    for (const entry of this.ring?.entries() ?? this.recent) {
      const distance = rtpDistance(entry.rtp, rtp);
      if (!Number.isFinite(entry.pts) || distance > tolerance || distance >= nearestDistance) continue;
      nearestDistance = distance;
      nearest = { pts: entry.pts, fps: entry.fps > 0 ? entry.fps : null };
    }
    return nearest;
  }

  dispose(): void {
    this.detach();
    this.loadFailures = 0;
    this.lastSourcePTS = null;
    this.lastDisplayedPTS = null;
    this.lastDisplayedFps = null;
  }
}
