import { errorMessage } from "../../../lib/errorMessage";
import { clamp } from "../../../lib/numbers";
import { type ReadSample, SampleReadAhead } from "./sampleReadAhead";
import { planSeek, type VideoSample, type VideoSampleTable } from "./videoSampleTable";

const MAX_PENDING_FRAMES = 6;
const LATE_FRAME_MS = 100;
const SKIP_AFTER_MS = 500;
const LONGEST_TICK_MS = 250;
/** Timers never pause for so long unless the computer sleeps. */
const SLEEP_MS = 2_000;
const PTS_TOLERANCE_SECONDS = 0.0005;
const MAX_RECOVERIES = 3;
const RECOVERY_WINDOW_MS = 5_000;
const RECOVERY_GEN = -1;
/** Chromium's media element tries as long to read a drive that is away. */
const READ_PATIENCE_MS = 30_000;
/** A file that was changed stays refused. A network drive that is away for some seconds can give the same error. */
const REFUSAL_PATIENCE_MS = 15_000;

/** The media element's clock at one moment. */
export interface ClockAnchor {
  mediaTime: number;
  wallMs: number;
  rate: number;
  playing: boolean;
}

export interface EngineStats {
  lateFrames: number;
  maxLateMs: number;
  slowReads: number;
  maxReadMs: number;
}

export interface DecoderAdapter {
  readonly decodeQueueSize: number;
  /** Drops all that is pending and configures the decoder anew, also after an error has closed it. */
  restart(): void;
  decode(chunk: { key: boolean; timestampUs: number; durationUs: number; data: Uint8Array }): void;
  flush(): Promise<void>;
  close(): void;
}

type ClosableFrame = Pick<VideoFrame, "timestamp" | "close">;

export interface DecoderCallbacks<Frame> {
  onOutput(frame: Frame): void;
  onError(error: unknown): void;
  onDequeue(): void;
}

export interface PacedFrameDecoderDeps<Frame> {
  table: Pick<VideoSampleTable, "samples" | "ptsAscending">;
  /** The rate at which a frame that stands still is written again. */
  targetFps: number;
  createDecoder(callbacks: DecoderCallbacks<Frame>): DecoderAdapter;
  readSample: ReadSample;
  /** Returns false when the track refuses it. The frame stays the engine's. */
  write(frame: Frame, nowMs: number, pts: number): boolean;
  onLanded(gen: number, pts: number): void;
  onError(message: string): void;
  /** The file has failed to be read for so long that no further frame is expected. May be called repeatedly. */
  onUnreadable(): void;
  now(): number;
}

const toMicroseconds = (seconds: number) => Math.round(seconds * 1_000_000);

const mediaTimeAt = ({ playing, mediaTime, wallMs, rate }: ClockAnchor, nowMs: number) =>
  playing ? mediaTime + (Math.max(0, nowMs - wallMs) / 1000) * rate : mediaTime;

const wallTimeOfPts = ({ playing, mediaTime, wallMs, rate }: ClockAnchor, pts: number) =>
  playing && rate > 0 ? wallMs + ((pts - mediaTime) / rate) * 1000 : Infinity;

const lastDueIndex = (queue: readonly { pts: number }[], dueBy: number) =>
  queue.findLastIndex(({ pts }) => pts <= dueBy);

/** Decodes a file a few frames ahead and writes each frame when it is due. Closes every frame exactly once. */
export class PacedFrameDecoder<Frame extends ClosableFrame = VideoFrame> {
  private readonly decoder: DecoderAdapter;
  private readonly readAhead: SampleReadAhead;
  private readonly ptsByUs: Map<number, number>;
  private readonly lateness = { lateFrames: 0, maxLateMs: 0 };
  /** Ascending by pts. */
  private readonly queue: { frame: Frame; pts: number }[] = [];
  private current: { frame: Frame; pts: number } | null = null;
  private landing: { gen: number; framePts: number } | null = null;
  private nextFeed = 0;
  private isFeeding = false;
  private isFlushed = false;
  /** Counts decoder restarts: a read that began before one is not decoded after it. */
  private epoch = 0;
  private lastWriteMs = -Infinity;
  private lastTickMs = -Infinity;
  private recoveries: number[] = [];
  private hasGivenUp = false;
  private unreadableSinceMs = Infinity;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isDisposed = false;

  constructor(
    private readonly deps: PacedFrameDecoderDeps<Frame>,
    private anchor: ClockAnchor,
  ) {
    const { samples } = deps.table;
    this.ptsByUs = new Map(samples.map(({ pts }) => [toMicroseconds(pts), pts]));
    this.readAhead = new SampleReadAhead(samples, deps.readSample, deps.now);
    this.decoder = deps.createDecoder({
      onOutput: (frame) => this.onOutput(frame),
      onError: (error) => this.onDecoderError(error),
      onDequeue: () => void this.feed(),
    });
  }

  start(gen = 0): void {
    this.seek(gen, this.anchor);
  }

  /** Of the frame on show. @public */
  currentPts(): number | null {
    return this.current?.pts ?? null;
  }

  setAnchor(anchor: ClockAnchor): void {
    this.anchor = anchor;
    this.tick();
  }

  /** Reports the frame that it lands on with the same `gen`. */
  seek(gen: number, anchor: ClockAnchor): void {
    this.anchor = anchor;
    const plan = planSeek(this.deps.table, anchor.mediaTime);
    if (this.isDisposed || !plan) return;
    const isTarget = ({ pts }: { pts: number }) => Math.abs(pts - plan.framePts) <= PTS_TOLERANCE_SECONDS;
    const queued = this.takeFromQueue(this.queue.findIndex(isTarget));
    if (queued) this.show(queued);
    // While another seek is landing, the decoder no longer continues from the frame on show.
    const isInStep = !this.landing && gen !== RECOVERY_GEN && !this.hasGivenUp;
    if (this.current && isTarget(this.current) && isInStep) {
      this.deps.onLanded(gen, this.current.pts);
    } else {
      this.restartAt(plan.decodeFrom);
      this.landing = { gen, framePts: plan.framePts };
    }
    this.tick();
  }

  getStats(): EngineStats {
    return { ...this.lateness, ...this.readAhead.stats };
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    clearTimeout(this.timer);
    this.closeQueued(this.queue.length);
    this.readAhead.reset(0);
    this.current?.frame.close();
    this.current = null;
    this.decoder.close();
  }

  private restartAt(index: number): void {
    this.epoch += 1;
    this.hasGivenUp = false;
    try {
      this.decoder.restart();
    } catch (error) {
      this.deps.onError(`reset failed: ${errorMessage(error)}`);
    }
    this.closeQueued(this.queue.length);
    this.nextFeed = index;
    this.readAhead.reset(index);
    this.isFlushed = false;
  }

  private onOutput(frame: Frame): void {
    const pts = this.ptsByUs.get(frame.timestamp) ?? frame.timestamp / 1_000_000;
    const { landing } = this;
    if (this.isDisposed || (landing && pts < landing.framePts - PTS_TOLERANCE_SECONDS)) {
      frame.close();
      return;
    }
    if (landing) {
      this.landing = null;
      this.show({ frame, pts });
      this.deps.onLanded(landing.gen, pts);
    } else {
      this.queue.splice(this.queue.findLastIndex((queued) => queued.pts <= pts) + 1, 0, { frame, pts });
    }
    this.tick();
  }

  private onDecoderError(error: unknown): void {
    if (this.isDisposed) return;
    this.deps.onError(`decode: ${errorMessage(error)}`);
    const nowMs = this.deps.now();
    this.recoveries = this.recoveries.filter((atMs) => nowMs - atMs <= RECOVERY_WINDOW_MS);
    // The error has closed the decoder: nothing is fed until a seek makes a new one.
    this.hasGivenUp = this.recoveries.length >= MAX_RECOVERIES;
    if (this.hasGivenUp) return;
    this.recoveries.push(nowMs);
    this.seek(RECOVERY_GEN, { ...this.anchor, mediaTime: mediaTimeAt(this.anchor, nowMs), wallMs: nowMs });
  }

  private closeQueued(count: number): void {
    for (const { frame } of this.queue.splice(0, count)) frame.close();
  }

  /** Closes the frames before it unseen. */
  private takeFromQueue(index: number) {
    if (index < 0) return undefined;
    this.closeQueued(index);
    return this.queue.shift();
  }

  private show(next: { frame: Frame; pts: number }): void {
    this.current?.frame.close();
    this.current = next;
    this.writeCurrent();
  }

  private writeCurrent(): void {
    const nowMs = this.deps.now();
    if (this.current && this.deps.write(this.current.frame, nowMs, this.current.pts))
      this.lastWriteMs = nowMs;
  }

  private async feed(): Promise<void> {
    if (this.isFeeding || this.isDisposed) return;
    this.isFeeding = true;
    const { epoch } = this;
    const { samples } = this.deps.table;
    const isWanted = () => !this.isDisposed && !this.hasGivenUp && epoch === this.epoch;
    try {
      while (isWanted() && this.queue.length + this.decoder.decodeQueueSize < MAX_PENDING_FRAMES) {
        const sample = samples[this.nextFeed];
        if (!sample) break;
        const data = await this.read(sample);
        if (!isWanted()) break;
        const { key, pts, duration } = sample;
        this.decoder.decode({
          key,
          timestampUs: toMicroseconds(pts),
          durationUs: toMicroseconds(duration),
          data,
        });
        this.nextFeed += 1;
      }
      if (isWanted() && this.nextFeed === samples.length && !this.isFlushed) {
        this.isFlushed = true;
        // A seek meanwhile rejects the flush.
        await this.decoder.flush().catch(() => {});
      }
    } catch (error) {
      if (isWanted()) this.deps.onError(`read: ${errorMessage(error)}`);
    }
    this.isFeeding = false;
    if (epoch !== this.epoch) void this.feed();
  }

  private async read(sample: VideoSample): Promise<Uint8Array> {
    try {
      const data = await this.readAhead.take(sample, this.nextFeed);
      this.unreadableSinceMs = Infinity;
      return data;
    } catch (error) {
      const nowMs = this.deps.now();
      this.unreadableSinceMs = Math.min(this.unreadableSinceMs, nowMs);
      const isRefused = error instanceof DOMException && error.name === "NotReadableError";
      const patienceMs = isRefused ? REFUSAL_PATIENCE_MS : READ_PATIENCE_MS;
      if (nowMs - this.unreadableSinceMs >= patienceMs) this.deps.onUnreadable();
      throw error;
    }
  }

  private showDueFrame(nowMs: number): void {
    const dueBy = mediaTimeAt(this.anchor, nowMs) + PTS_TOLERANCE_SECONDS;
    const due = this.takeFromQueue(lastDueIndex(this.queue, dueBy));
    if (!due) return;
    if (due.pts === this.current?.pts) {
      due.frame.close();
      return;
    }
    const lateMs = nowMs - wallTimeOfPts(this.anchor, due.pts);
    if (lateMs > LATE_FRAME_MS) {
      this.lateness.lateFrames += 1;
      this.lateness.maxLateMs = Math.max(this.lateness.maxLateMs, Math.round(lateMs));
    }
    this.show(due);
    if (lateMs > SKIP_AFTER_MS) this.skipToKeyFrame(dueBy);
  }

  /** For a decoder that is slower than the film: its picture would fall further and further behind the sound. */
  private skipToKeyFrame(mediaTime: number): void {
    const { table } = this.deps;
    const keyFrame = planSeek(table, mediaTime)?.decodeFrom ?? 0;
    const framePts = table.samples[keyFrame]?.pts;
    if (keyFrame < this.nextFeed || framePts === undefined) return;
    this.restartAt(keyFrame);
    this.landing = { gen: RECOVERY_GEN, framePts };
  }

  private tick(): void {
    if (this.isDisposed) return;
    const nowMs = this.deps.now();
    // Some systems' clocks go on during a sleep. Only the page's next anchor tells where the sound is.
    const hasSlept = nowMs - this.lastTickMs > SLEEP_MS && this.anchor.wallMs <= this.lastTickMs;
    if (hasSlept) this.anchor = { ...this.anchor, playing: false };
    this.lastTickMs = nowMs;
    const isPacing = this.anchor.playing && !this.landing;
    if (isPacing) this.showDueFrame(nowMs);
    const rewriteMs = isPacing ? LONGEST_TICK_MS : 1000 / this.deps.targetFps;
    if (nowMs - this.lastWriteMs >= rewriteMs - 1) this.writeCurrent();
    void this.feed();

    const [next] = this.queue;
    const rewriteAtMs = this.current ? this.lastWriteMs + rewriteMs : Infinity;
    const dueAtMs =
      isPacing && next ? wallTimeOfPts(this.anchor, next.pts - PTS_TOLERANCE_SECONDS / 2) : Infinity;
    clearTimeout(this.timer);
    this.timer = setTimeout(
      () => this.tick(),
      clamp(Math.min(rewriteAtMs, dueAtMs) - nowMs, 1, LONGEST_TICK_MS),
    );
  }
}
