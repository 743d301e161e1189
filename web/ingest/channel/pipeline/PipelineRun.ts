import type { ConvertMode } from "../../../media/chunks/chunkSource";
import { FFMPEG_CONFIG, type FfmpegConfig } from "../../../media/ffmpeg/FfmpegInstance";
import type { ThumbnailImage } from "../../../media/thumbnails/grabVideoFrame";
import { DEFAULT_ENDPOINT_SECONDS, endpointSecondsFor, WHOLE_FILE_MAX_BYTES } from "./segmentSizing";

const WAITING_LOG_MS = 20_000;

/** Everything that leaves the pipeline goes through here. */
export interface PipelineSink {
  /** Resolves with the seconds that the endpoint now cuts. Absent when it cannot be resized. */
  setSegmentDuration?(seconds: number): Promise<number | undefined>;
  pushMasterPlaylist(text: string): Promise<void>;
  /** `ok` is false when the channel did not take the object. */
  pushSegment(filename: string, blob: Blob): Promise<{ ok: boolean }>;
  /** May hold a final playlist back until the channel has caught up. */
  pushPlaylist(variant: string, text: string): Promise<void>;
}

export interface PipelineOptions {
  /** Smaller files may be converted in one FFmpeg run. */
  sizeThreshold?: number;
  abortSignal?: AbortSignal;
  /** What the channel's endpoint cuts now. */
  originSegmentSeconds?: number;
  /** Holds the last frame up to a segment boundary, because the packager drops a partial last segment. */
  padTail?: boolean;
  /** The channel repackages behind one init segment, so copied and encoded video must not be mixed. */
  encryptedEgress?: boolean;
  thumbnailMode?: "off" | "poster" | "full";
  nowMs?: () => number;
  /** Parallel segment pushes on the chunked path. */
  pushConcurrency?: number;
  ffmpeg?: FfmpegConfig;
}

export type PipelineStage =
  | "Scanning MOV atoms"
  | "Parsing moov atom"
  | "Preparing audio"
  | "Remuxing"
  | "Ingesting"
  | "Pushing master playlist"
  | "Transmuxing"
  | "Transcoding";

export interface PipelineProgress {
  stage: PipelineStage;
  done: number;
  total: number;
}

/** Something failed, and the ingest goes on without it. */
export interface Degradation {
  reason: string;
  detail: string;
  error?: unknown;
}

export interface PipelineCallbacks {
  onLog?(line: string): void;
  onWarning?(warning: { code: "dolby-vision-colour"; message: string }): void;
  /** The video is copied in a codec that some browsers lack. */
  onH265Copy?(): void;
  onDegraded?(degradation: Degradation): void;
  onProgress?(progress: PipelineProgress): void;
  onThumbnails?(images: ThumbnailImage[]): void;
  /** Named durations in milliseconds. */
  onTimings?(timings: Record<string, number>): void;
}

export interface PipelineResult {
  segmentCount: number;
  durationMs: number;
  /** The mode that the asset was really built with. */
  mode: ConvertMode;
  /** The program date-time of the first segment. */
  firstSegmentEpochMs: number;
}

/** What the steps of one `processFile` call share. */
export class PipelineRun {
  readonly options: Required<PipelineOptions>;
  /** What the channel's endpoint cuts now. */
  endpointSeconds: number;
  private readonly startedAt = performance.now();

  constructor(
    readonly sink: PipelineSink,
    readonly callbacks: PipelineCallbacks,
    options: PipelineOptions,
  ) {
    this.options = {
      sizeThreshold: options.sizeThreshold ?? WHOLE_FILE_MAX_BYTES,
      abortSignal: options.abortSignal ?? new AbortController().signal,
      originSegmentSeconds: options.originSegmentSeconds ?? DEFAULT_ENDPOINT_SECONDS,
      padTail: options.padTail ?? true,
      encryptedEgress: options.encryptedEgress ?? false,
      thumbnailMode: options.thumbnailMode ?? "full",
      nowMs: options.nowMs ?? Date.now,
      pushConcurrency: options.pushConcurrency ?? 1,
      ffmpeg: options.ffmpeg ?? FFMPEG_CONFIG,
    };
    this.endpointSeconds = this.options.originSegmentSeconds;
  }

  log(line: string): void {
    if (!this.options.abortSignal.aborted) this.callbacks.onLog?.(line);
  }

  progress(stage: PipelineStage, done: number, total: number): void {
    if (!this.options.abortSignal.aborted) this.callbacks.onProgress?.({ stage, done, total });
  }

  degrade(reason: string, detail: string, error: unknown): void {
    if (!this.options.abortSignal.aborted) this.callbacks.onDegraded?.({ reason, detail, error });
  }

  throwIfAborted(): void {
    if (this.options.abortSignal.aborted) throw new Error("Pipeline aborted");
  }

  async timed<Result>(label: string, step: Promise<Result>): Promise<Result> {
    const stepStartedAt = performance.now();
    const result = await step;
    const stepMs = elapsedMs(stepStartedAt);
    this.log(`[bench] T+${elapsedMs(this.startedAt)}ms +${stepMs}ms ${label}`);
    this.callbacks.onTimings?.({ [`bench_${label}`]: stepMs });
    return result;
  }

  /** Logs during a step that has a time limit of its own: a run without a sign of life is taken for stuck. */
  async logWaiting<Result>(what: string, step: Promise<Result>): Promise<Result> {
    const timer = setInterval(() => this.log(`${what} takes long`), WAITING_LOG_MS);
    return step.finally(() => clearInterval(timer));
  }

  /** Calls `terminate` when `work` ends, and at once on an abort: nothing else stops a running FFmpeg. */
  async withWorkers<Result>(terminate: () => void, work: () => Promise<Result>): Promise<Result> {
    const { abortSignal } = this.options;
    const onAbort = () => {
      this.callbacks.onLog?.("Pipeline aborted — terminating ffmpeg workers");
      terminate();
    };
    abortSignal.addEventListener("abort", onAbort, { once: true });
    try {
      this.throwIfAborted();
      return await work();
    } catch (error) {
      this.throwIfAborted();
      throw error;
    } finally {
      abortSignal.removeEventListener("abort", onAbort);
      terminate();
    }
  }

  /** Makes the endpoint cut where the pushed segments end. A failure only degrades. */
  async resizeEndpoint(durations: readonly number[], what: "chunks" | "segments"): Promise<void> {
    const seconds = endpointSecondsFor(durations);
    if (!this.sink.setSegmentDuration || seconds === this.endpointSeconds) return;
    try {
      const applied = await this.sink.setSegmentDuration(seconds);
      if (!applied) return;
      const longest = Math.max(...durations).toFixed(2);
      this.log(
        `Origin endpoint segment duration: ${this.endpointSeconds}s -> ${applied}s (${what} up to ${longest}s)`,
      );
      this.endpointSeconds = applied;
    } catch (error) {
      const detail = `Could not set the origin endpoint to ${seconds}s; egress may publish an out-of-spec #EXT-X-TARGETDURATION`;
      this.degrade("endpoint-resize-failed", detail, error);
    }
  }
}

export const elapsedMs = (since: number) => Math.round(performance.now() - since);
