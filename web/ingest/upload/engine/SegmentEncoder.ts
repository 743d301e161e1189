import { createConversionPool, type SourceAnalysis } from "../../../media/analyzeSource";
import { splitInitSegment } from "../../../media/chunks/fragments";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { ChunkFailedError, processChunk } from "../../../media/chunks/processChunk";
import { isSourceAnalysisError, undecodableVideo } from "../../../media/container/sourceAnalysisError";
import { type FFmpegPool, withPoolInstance } from "../../../media/ffmpeg/FFmpegPool";
import type { FfmpegInstance } from "../../../media/ffmpeg/FfmpegInstance";
import { preloadFFmpeg, withSharedFfmpeg } from "../../../media/ffmpeg/sharedFfmpeg";

/** What may wait in memory to be sent or confirmed; when working ahead, besides one for each pool instance. */
const MAX_WAITING_SEGMENTS = 8;
const MAX_WAITING_BYTES = 200_000_000;
const MP4 = "video/mp4";

export interface EncodedSegment {
  /** The init boxes followed by the fragment. */
  blob: Blob;
  /** 0 when there are none. */
  initBytes: number;
}

interface Entry {
  result: Promise<EncodedSegment>;
  /** Undefined until encoded. */
  bytes?: number;
}

/**
 * Encodes the segments of one upload run and holds each until it is released. A transcode works ahead on a
 * pool, as far as the memory bound allows; a remux runs on demand, one at a time, on the shared instance.
 */
export class SegmentEncoder {
  private readonly pool: FFmpegPool | undefined;
  private readonly encodedSegments = new Map<number, Entry>();
  private upcoming: ChunkPlanEntry[] = [];
  /** Jobs of this run on the shared instance: all that haven't ended, and the one that has its turn. */
  private readonly jobs = { open: 0, running: 0 };

  constructor(
    private readonly analysis: SourceAnalysis,
    /** Ends the run: the pool is destroyed and nothing more is encoded. */
    private readonly signal: AbortSignal,
  ) {
    this.pool = createConversionPool(analysis);
    // A rewrap has used up the instance. A load that fails is tried again, and reported, by the first encode.
    if (!this.pool) preloadFFmpeg().catch(() => {});
    signal.addEventListener("abort", () => this.close());
  }

  /** A remux waits while others use the shared instance. */
  get waitsForTurn(): boolean {
    return this.jobs.open > 0 && this.jobs.running === 0;
  }

  /** Frees the memory and the pool. */
  close(): void {
    this.pool?.destroy();
    this.feed([]);
  }

  /** Announces the chunks that will be asked for, in order. Drops what is neither soon to be sent nor to be kept. */
  feed(chunks: readonly ChunkPlanEntry[], kept: ReadonlySet<number> = new Set()): void {
    const soon = new Set(chunks.slice(0, MAX_WAITING_SEGMENTS).map(({ index }) => index));
    for (const index of this.encodedSegments.keys())
      if (!soon.has(index) && !kept.has(index)) this.encodedSegments.delete(index);
    this.upcoming = this.pool ? [...chunks] : [];
    this.workAhead();
  }

  /** Shares an encode that is running or done. */
  encodeChunk(chunk: ChunkPlanEntry): Promise<EncodedSegment> {
    const { index } = chunk;
    this.upcoming = this.upcoming.filter((one) => one !== chunk);
    const known = this.encodedSegments.get(index);
    if (known) return known.result;

    const isWanted = () => this.encodedSegments.get(index) === entry;
    const entry: Entry = { result: Promise.resolve().then(() => this.convert(chunk, isWanted)) };
    this.encodedSegments.set(index, entry);
    void entry.result
      .then(
        ({ blob }) => (entry.bytes = blob.size),
        () => isWanted() && this.encodedSegments.delete(index),
      )
      .then(() => this.workAhead());
    return entry.result;
  }

  release(index: number): void {
    this.encodedSegments.delete(index);
    this.workAhead();
  }

  /** Whether these segments alone reach the memory bound. */
  reachBound(indices: Iterable<number>, maxCount = MAX_WAITING_SEGMENTS): boolean {
    const sizes = [...indices].map((index) => this.encodedSegments.get(index)?.bytes ?? 0);
    return sizes.length >= maxCount || sizes.reduce((sum, bytes) => sum + bytes, 0) >= MAX_WAITING_BYTES;
  }

  private workAhead(): void {
    const poolSize = this.pool?.size ?? 0;
    const hasFreeInstance = () =>
      [...this.encodedSegments.values()].filter(({ bytes }) => bytes === undefined).length < poolSize;
    const isFull = () => this.reachBound(this.encodedSegments.keys(), poolSize + MAX_WAITING_SEGMENTS);
    while (this.upcoming[0] && hasFreeInstance() && !isFull()) {
      // A failure surfaces when the upload asks for this chunk and it fails again.
      this.encodeChunk(this.upcoming[0]).catch(() => {});
    }
  }

  private onSharedInstance<Result>(job: (instance: FfmpegInstance) => Promise<Result>): Promise<Result> {
    const { jobs } = this;
    jobs.open += 1;
    const begin = async (instance: FfmpegInstance) => {
      jobs.running += 1;
      return job(instance).finally(() => {
        jobs.running -= 1;
      });
    };
    // Also for one that never had its turn, as FFmpeg could not be loaded.
    return withSharedFfmpeg(begin, { signal: this.signal }).finally(() => {
      jobs.open -= 1;
    });
  }

  private async convert(chunk: ChunkPlanEntry, isWanted: () => boolean): Promise<EncodedSegment> {
    const { source, convertMode: mode, vuiPatchArgs: bitstreamFilters } = this.analysis;
    // Returns instead of throwing for a dropped chunk: a failed job would cost its instance.
    const job = async (instance?: FfmpegInstance) =>
      isWanted() ? processChunk(source, chunk, { mode, instance, bitstreamFilters }) : undefined;

    const processed = this.pool
      ? await withPoolInstance(this.pool, job).catch((error) => {
          if (!isWanted() || isSourceAnalysisError(error)) throw error;
          console.warn(
            `[chunked-transmux] chunk ${chunk.index}: failed on its worker — retrying on a fresh one`,
          );
          return withPoolInstance(this.pool, job).catch((again) => {
            throw again instanceof ChunkFailedError ? undecodableVideo(again.message) : again;
          });
        })
      : await this.onSharedInstance(job);
    if (!processed) throw new DOMException(`Chunk ${chunk.index} is no longer needed`, "AbortError");
    const { segmentData } = processed;
    return {
      blob: new Blob([segmentData], { type: MP4 }),
      initBytes: splitInitSegment(segmentData)?.init.length ?? 0,
    };
  }
}
