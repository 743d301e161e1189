import { errorMessage } from "../../../lib/errorMessage";
import { adtsFrameOffsets, sliceAdtsRange } from "../../../media/chunks/adts";
import { aacFrameAt, isCopyableToTs } from "../../../media/chunks/chunkAudio";
import { type ChunkSource, type ConvertMode, requireVideoTrack } from "../../../media/chunks/chunkSource";
import { type ChunkTsResult, convertChunkToTs } from "../../../media/chunks/convertChunkToTs";
import { audioLeadSeconds } from "../../../media/chunks/editList";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { audioMixOf } from "../../../media/container/sampleTable";
import type { TopLevelAtom } from "../../../media/container/scanTopLevelAtoms";
import { FFmpegPool, pickPoolSize, withPoolInstance } from "../../../media/ffmpeg/FFmpegPool";
import { FfmpegManager } from "../../../media/ffmpeg/FfmpegManager";
import { assertNoHole, buildVariantPlaylist, leadingRun } from "./channelPlaylists";
import { elapsedMs, type PipelineResult, type PipelineRun, type PipelineStage } from "./PipelineRun";
import { type ChunkSegment, planChannelChunks } from "./planChannelChunks";
import { assertSegmentSize, mebibytes, sum, WHOLE_FILE_MAX_BYTES } from "./segmentSizing";
import { ThumbnailTrack } from "./ThumbnailTrack";

const MASTER_PLAYLIST = "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-STREAM-INF:BANDWIDTH=2000000\nstream.m3u8\n";
/** An instance's heap only grows. */
const CHUNKS_PER_MANAGER = 50;
const SEGMENTS_PER_PLAYLIST_PUSH = 3;
const MAX_PUSH_CONCURRENCY = 16;

interface ChunkedInput {
  file: File;
  source: ChunkSource;
  mdat: TopLevelAtom;
  mode: ConvertMode;
  bitstreamFilters: string[];
}

/** Converts chunk after chunk while earlier ones are pushed. Memory depends on the chunks' size, not the file's. */
export async function ingestChunked(run: PipelineRun, input: ChunkedInput): Promise<PipelineResult> {
  const { size } = input.file;
  const why =
    input.mode === "transcode" && size < WHOLE_FILE_MAX_BYTES
      ? " — re-encodes chunk so segments reach MediaPackage while the encoder runs"
      : "";
  run.log(`Chunked segment-by-segment upload (${(size / 1024 ** 3).toFixed(1)} GB, ${input.mode})${why}`);
  const { mode, segments } = await run.timed("chunk plan", planChannelChunks(run, input));
  const startedAt = performance.now();
  const converter = new ChunkConverter(run, input, mode, segments);
  const pusher = new SegmentPusher(run, segments, mode === "remux" ? "Remuxing" : "Ingesting");
  const duration = sum(segments.map(({ chunk }) => chunk.duration));
  const thumbnails = new ThumbnailTrack(run, duration);

  const ingest = async () => {
    pusher.reportProgress();
    const loading = converter.manager.load(run.options.ffmpeg);
    await run.timed("manager load", run.logWaiting("Loading FFmpeg", loading));
    if (mode === "remux") await thumbnails.extract(input.file);
    else if (run.options.thumbnailMode !== "off")
      run.log("Skipping upfront thumbnail extract — will use first transcoded chunk");
    run.progress("Pushing master playlist", 0, segments.length);
    converter.prewarm();
    if (mode === "remux") await converter.preEncodeAudio(duration);

    for (const [index, segment] of segments.entries()) {
      run.throwIfAborted();
      if (index > 0) run.log(`Processing chunk ${index + 1}/${segments.length}...`);
      const taken = converter.take(index);
      const converted = await (index > 0 ? taken : run.timed("chunk 0 conversion", taken));
      assertSegmentSize(converted.tsSize, index);
      if (index > 0) await pusher.start(segment, converted);
      else {
        await pusher.pushFirst(segment, converted);
        if (mode === "transcode") await thumbnails.seed(converted.tsData, segment.seconds, converter.manager);
      }
      await thumbnails.pushShare((index + 1) / segments.length, pusher.anchorMs);
    }
    await pusher.drain();
    await thumbnails.pushShare(1, pusher.anchorMs, { isFinal: true });
    // The sink can hold the final playlist for minutes.
    converter.terminate();
    run.throwIfAborted();
    await run.sink.pushPlaylist("stream", buildVariantPlaylist(segments, pusher.anchorMs, { isFinal: true }));
    run.log("Pushed final playlist with EXT-X-ENDLIST (type stays EVENT)");
  };
  await run.withWorkers(() => converter.terminate(), ingest);

  const durationMs = elapsedMs(startedAt);
  const what = mode === "remux" ? "Direct remux" : "Client-side transcode";
  run.callbacks.onTimings?.({ ingest: durationMs });
  run.log(`${what} complete: ${(durationMs / 1000).toFixed(1)}s`);
  run.log(`Buffering complete: ${segments.length} segments in ${elapsedText(durationMs / 1000)}`);
  return { segmentCount: segments.length, durationMs, mode, firstSegmentEpochMs: pusher.anchorMs };
}

function elapsedText(seconds: number): string {
  if (seconds < 60) return `${seconds.toFixed(1)}s`;
  const whole = Math.round(seconds);
  return `${Math.floor(whole / 60)}m ${whole % 60}s`;
}

const sizesOf = ({ miniMovSize, tsSize }: ChunkTsResult) =>
  `source ${mebibytes(miniMovSize)} MB → segment ${mebibytes(tsSize)} MB (ratio ${(tsSize / miniMovSize).toFixed(2)}x)`;

/** Hands out converted chunks in order. A transcode works ahead on a pool; the manager does one at a time. */
class ChunkConverter {
  readonly manager = new FfmpegManager();
  private readonly pool: FFmpegPool | undefined;
  private readonly ahead = new Map<number, Promise<ChunkTsResult>>();
  private audioOf: ((chunk: ChunkPlanEntry) => Uint8Array) | undefined;

  constructor(
    private readonly run: PipelineRun,
    private readonly input: ChunkedInput,
    /** Of most chunks. */
    private readonly mode: ConvertMode,
    private readonly segments: readonly ChunkSegment[],
  ) {
    const { width = 0, height = 0 } = requireVideoTrack(input.source.movie);
    const size = pickPoolSize(width, height);
    this.pool = input.mode === "transcode" ? new FFmpegPool(size, run.options.ffmpeg) : undefined;
  }

  prewarm(): void {
    this.pool?.prewarm().catch((error) => this.run.log(`ffmpeg pool prewarm failed: ${errorMessage(error)}`));
  }

  /** Encodes audio that can't be copied in one piece: an encode for each chunk adds priming samples to each. */
  async preEncodeAudio(duration: number): Promise<void> {
    const { run, input } = this;
    const audio = input.source.movie.audioTrack;
    const isPadded = this.segments[0]?.chunk.padAudio;
    if (!audio || (isCopyableToTs(audio) && !isPadded)) return;
    const report = (fraction: number) => run.progress("Preparing audio", Math.round(fraction * 100), 100);
    report(0);
    try {
      // Audio that starts later than the first frame is filled up from there on.
      const leadSec = audioLeadSeconds(input.source.movie);
      const adts = await this.manager.encodeFileAudioToAacAdts(input.file, report, {
        padAudioToSec: leadSec + duration,
        mix: audioMixOf(input.source.movie),
      });
      const offsets = adtsFrameOffsets(adts);
      // The encoder's first frame is its own priming.
      const frameAt = (seconds: number) => 1 + aacFrameAt(leadSec + seconds);
      this.audioOf = ({ startTime, duration }) =>
        sliceAdtsRange(adts, offsets, frameAt(startTime), frameAt(startTime + duration));
    } catch (error) {
      const detail = "Fell back to per-chunk audio; AAC priming drift is no longer avoided";
      run.degrade("workerfs-audio-preencode-failed", detail, error);
    }
  }

  async take(index: number): Promise<ChunkTsResult> {
    // The first chunk does not wait for the pool to load.
    const pool = index > 0 ? this.pool : undefined;
    if (!pool && index > 0 && index % CHUNKS_PER_MANAGER === 0)
      await this.manager.recycle(this.run.options.ffmpeg);
    for (const segment of this.segments.slice(index, index + (pool ? pool.size + 2 : 1))) {
      if (this.ahead.has(segment.chunk.index)) continue;
      const converting = this.convert(segment, pool);
      // It is awaited in its turn, unless the run has failed before.
      converting.catch(() => {});
      this.ahead.set(segment.chunk.index, converting);
    }
    const converting = this.ahead.get(index) as Promise<ChunkTsResult>;
    this.ahead.delete(index);
    return this.run.logWaiting(`Chunk ${index + 1}`, converting);
  }

  terminate(): void {
    this.manager.terminate();
    this.pool?.destroy();
  }

  private convert({ chunk, mode, tailPadSec }: ChunkSegment, pool: FFmpegPool | undefined) {
    const { source, bitstreamFilters } = this.input;
    return withPoolInstance(pool, (instance) => {
      if (mode !== this.mode && tailPadSec === 0) {
        const place = `${chunk.index + 1}/${this.segments.length}`;
        this.run.log(`Chunk ${place}: GOP too large to remux — transcoding this segment to fit`);
      }
      return convertChunkToTs(source, chunk, {
        ffmpeg: instance ?? this.manager,
        mode,
        preEncodedAudio: this.audioOf?.(chunk),
        bitstreamFilters,
        tailPadSec,
      });
    });
  }
}

/** Pushes segments, some at a time, and lets the playlist grow over those that arrived without a gap. */
class SegmentPusher {
  anchorMs = 0;
  private readonly accepted = new Set<number>();
  private readonly failures = new Map<number, string>();
  private readonly running = new Set<Promise<void>>();
  /** One after the other, so that playlists go out in increasing length. */
  private commits = Promise.resolve();
  private listedCount = 0;

  constructor(
    private readonly run: PipelineRun,
    private readonly segments: readonly ChunkSegment[],
    private readonly stage: PipelineStage,
  ) {}

  reportProgress(): void {
    this.run.progress(this.stage, leadingRun(this.accepted), this.segments.length);
  }

  async pushFirst(segment: ChunkSegment, converted: ChunkTsResult): Promise<void> {
    const { run } = this;
    run.log(`Chunk 0: ${sizesOf(converted)}`);
    if (!(await run.timed("chunk 0 push", this.send(segment, converted)))) {
      throw new Error(
        "MediaPackage rejected the first segment. The file passed codec compatibility checks, so this is likely a transient upload issue — please retry.",
      );
    }
    this.anchorMs = run.options.nowMs();
    run.log("First segment accepted by MediaPackage — continuing");
    this.reportProgress();
    await this.pushPlaylist(1);
    await run.timed("master push", run.sink.pushMasterPlaylist(MASTER_PLAYLIST));
  }

  /** Resolves once the push has begun. Rejects when an earlier one has failed. */
  async start(segment: ChunkSegment, converted: ChunkTsResult): Promise<void> {
    const limit = Math.min(MAX_PUSH_CONCURRENCY, Math.max(1, this.run.options.pushConcurrency));
    while (this.running.size >= limit) await Promise.race(this.running);
    const [failure] = this.failures.values();
    if (failure !== undefined) throw new Error(failure);
    const push = this.push(segment, converted).finally(() => this.running.delete(push));
    this.running.add(push);
  }

  async drain(): Promise<void> {
    await Promise.all(this.running);
    assertNoHole(this.accepted, this.segments.length, this.failures);
  }

  private async push(segment: ChunkSegment, converted: ChunkTsResult): Promise<void> {
    const { index } = segment.chunk;
    try {
      if (!(await this.send(segment, converted))) throw new Error(`Segment ${index} push failed`);
    } catch (error) {
      this.failures.set(index, errorMessage(error));
      return this.run.log(`Chunk ${index} push FAILED: ${errorMessage(error)}`);
    }
    this.commits = this.commits.then(() => this.commit());
    await this.commits;
    this.reportProgress();
  }

  private async send({ chunk, filename, mode }: ChunkSegment, converted: ChunkTsResult): Promise<boolean> {
    const startedAt = performance.now();
    const { ok } = await this.run.sink.pushSegment(
      filename,
      new Blob([converted.tsData], { type: "video/MP2T" }),
    );
    if (!ok) return false;
    this.accepted.add(chunk.index);
    const pushMs = elapsedMs(startedAt);
    this.run.callbacks.onTimings?.({ [`chunk_${chunk.index}`]: converted.durationMs + pushMs });
    this.run.log(
      `Chunk ${chunk.index + 1}/${this.segments.length}: ${mode} ${converted.durationMs}ms, push ${pushMs}ms — ${sizesOf(converted)}`,
    );
    return true;
  }

  private async commit(): Promise<void> {
    const count = leadingRun(this.accepted);
    const added = count - this.listedCount;
    if (added < (count === this.segments.length ? 1 : SEGMENTS_PER_PLAYLIST_PUSH)) return;
    await this.pushPlaylist(count).catch((error) =>
      this.run.log(`Stream playlist push failed (retrying on next commit): ${errorMessage(error)}`),
    );
  }

  private async pushPlaylist(count: number): Promise<void> {
    await this.run.sink.pushPlaylist("stream", buildVariantPlaylist(this.segments, this.anchorMs, { count }));
    this.listedCount = count;
    this.run.log(`Pushed stream playlist with ${count} segments`);
  }
}
