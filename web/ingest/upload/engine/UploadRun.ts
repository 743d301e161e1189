import { damApi } from "../../../api/damApi";
import { errorMessage } from "../../../lib/errorMessage";
import type { SourceAnalysis } from "../../../media/analyzeSource";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { SeekSupersededError } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import type { UploadFile } from "../../../stores/uploadQueueState";
import { uploadQueue } from "../queue/uploadQueue";
import { resumeSeekTarget, type UploadProgress } from "../resume/resumeRecord";
import { INIT_NAME, segmentObjectName } from "../transport/objectNames";
import { onUploadProgress } from "../transport/putWithRetry";
import { retryAsync } from "../transport/retryAsync";
import { serviceRetries, verifyUploadOnServer } from "../transport/verifyUpload";
import { waitForEncryptedSegments } from "../transport/waitForEncryptedSegments";
import {
  PLAYABLE_SEGMENTS,
  patchProgressiveSessionAtom,
  progressiveSessionsAtom,
  SegmentState,
  type SegmentUpdate,
  updateSegmentStateAtom,
} from "./progressiveSession";
import { type EncodedSegment, SegmentEncoder } from "./SegmentEncoder";
import { SegmentThumbnails } from "./SegmentThumbnails";
import { UploadedRendition } from "./UploadedRendition";
import { noteUploadedBytes, noteUploadStall } from "./uploadAnalytics";
import {
  startUploadWatchdog,
  type UploadStalledError,
  type UploadStep,
  uploadWatchdogSettings,
} from "./uploadWatchdog";

const UPLOADS_PER_PUBLISH = 3;
const PENDING_WARNING_MS = 15_000;
/** A seek uploads its target's predecessor, the target, and this many more before it answers. */
const SEGMENTS_AFTER_TARGET = 2;

export interface UploadRunOptions {
  assetId: string;
  /** The file as it was picked; the analysis may have rewrapped it. */
  file: UploadFile;
  analysis: SourceAnalysis;
  drmEnabled: boolean;
  /** From the run before, on this page or before a reload. */
  earlier?: UploadProgress;
  /** After a reload the room is already watching, so any confirmed segment makes the file playable. */
  isResume: boolean;
  /** Stops the run. */
  signal: AbortSignal;
  onProgress(progress: UploadProgress): void;
  onPlayable(): void;
}

/**
 * "main" is the first pass and "seek" any pass that a seek began; both leave a segment that fails to the
 * "completion" pass, where a failure ends the run.
 */
type Pass = "main" | "seek" | "completion";

/**
 * One attempt to upload an analysed file. It sweeps over the missing segments, encoding one while it uploads
 * the one before. A seek aborts the sweep and starts another at its target, which wraps around to fill the
 * gaps; whichever sweep reaches its end completes the upload.
 */
export class UploadRun {
  readonly assetId: string;
  private readonly chunks: readonly ChunkPlanEntry[];
  /** Aborted when the run ends, with the error if it failed. */
  private readonly lifetime = new AbortController();
  private readonly encoder: SegmentEncoder;
  private readonly rendition: UploadedRendition;
  private readonly thumbnails: SegmentThumbnails;
  private readonly pdtAnchorEpochMs: number;
  private readonly prepared: Promise<void>;
  /** Resolves when the service has sealed the file; rejects when the run fails or is stopped. */
  readonly done: Promise<void>;

  /** Aborted by the next seek. */
  private sweep = new AbortController();
  /** Aborted by the next seek too, but not by completion: the protected copies follow the upload. */
  private gate = new AbortController();
  private generation = 0;
  private isVerified = false;
  private playableAnnounced = false;
  private finalized = false;
  private isComplete = false;
  private uploadsSincePublish = 0;
  /** What the run waits for, for the watchdog's reports. */
  private step: UploadStep = "starting";
  private lastProgressAt = performance.now();

  constructor(private readonly options: UploadRunOptions) {
    const { assetId, analysis, earlier } = options;
    const { signal } = this.lifetime;
    this.assetId = assetId;
    this.chunks = analysis.chunks;
    this.pdtAnchorEpochMs = earlier?.pdtAnchorEpochMs ?? Date.now();
    this.encoder = new SegmentEncoder(analysis, signal);
    this.rendition = new UploadedRendition(assetId, analysis, signal);
    this.rendition.anchor = earlier?.anchor ?? 0;
    this.thumbnails = new SegmentThumbnails({
      analysis,
      urlWindow: this.rendition.urlWindow,
      signal,
      onUploaded: () => this.reportProgress(),
    });

    options.signal.addEventListener("abort", () => this.end(options.signal.reason), { signal });
    this.done = new Promise((resolve, reject) => {
      signal.addEventListener("abort", () => (this.isComplete ? resolve() : reject(signal.reason)));
    });
    this.prepared = this.prepare().catch((error) => this.end(error));
  }

  get confirmedCount(): number {
    return this.rendition.s3Uploaded.size;
  }

  get progress(): UploadProgress | undefined {
    const { earlier } = this.options;
    if (!this.isVerified) return earlier && { ...earlier, anchor: this.rendition.anchor };
    return {
      segments: [...this.rendition.s3Uploaded],
      thumbs: [...this.thumbnails.uploadedThumbs],
      thumbRes: this.thumbnails.thumbRes,
      pdtAnchorEpochMs: this.pdtAnchorEpochMs,
      totalChunks: this.chunks.length,
      anchor: this.rendition.anchor,
    };
  }

  /** For the next run of the same file. */
  analysisFor(file: UploadFile, drmEnabled: boolean): SourceAnalysis | undefined {
    const { options } = this;
    return options.file === file && options.drmEnabled === drmEnabled ? options.analysis : undefined;
  }

  /** Uploads the segments around a time first. Rejects with `SeekSupersededError` when a newer seek comes. */
  async handleSeek(assetTimeSec: number): Promise<{ localPosition: number }> {
    const target = this.chunks.find(
      ({ startTime, duration }) => startTime <= assetTimeSec && assetTimeSec < startTime + duration,
    );
    if (!target) return { localPosition: 0 };
    const before = this.chunks.slice(0, target.index).reduce((sum, { duration }) => sum + duration, 0);
    const localPosition = before + assetTimeSec - target.startTime;

    await this.prepared;
    // Also set when this run has failed: the next one starts there.
    if (!this.finalized) this.rendition.anchor = Math.max(0, target.index - 1);
    if (this.lifetime.signal.aborted && !this.isComplete) return { localPosition };

    const generation = ++this.generation;
    const superseded = new SeekSupersededError(generation - 1, generation);
    this.gate.abort(superseded);
    this.gate = new AbortController();
    const gate = this.gate.signal;
    const log = (text: string) => console.info(`[Seek] gen ${generation}: ${text}`);
    log(`${assetTimeSec.toFixed(2)} s → segment ${target.index}`);
    try {
      if (!this.finalized) {
        this.sweep.abort(superseded);
        this.sweep = new AbortController();
        const startedAt = performance.now();
        await this.uploadTargetRun(target.index, this.sweep.signal);
        const elapsedMs = (performance.now() - startedAt).toFixed(0);
        log(`target run uploaded in ${elapsedMs} ms → local ${localPosition.toFixed(2)} s`);
      }
      if (this.rendition.drmSignalled) await this.waitForProtectedCopies(target.index, gate, log);
    } catch (error) {
      if (error instanceof SeekSupersededError) console.info(`[Seek] ${error.message}`);
      else console.warn(`[Seek] gen ${generation} failed:`, error);
      throw error;
    }
    return { localPosition };
  }

  private end(reason?: unknown): void {
    // What fails after the end must not touch the next run of the file.
    if (this.lifetime.signal.aborted) return;
    this.lifetime.abort(reason);
    this.sweep.abort(reason);
    if (!this.isComplete) this.gate.abort(reason);
    this.resetSegments();
  }

  /** What is encoded but not stored will be encoded anew, and must not stay in memory until then. */
  private resetSegments(): void {
    const { segments = [] } = sharedStore.get(progressiveSessionsAtom).get(this.assetId) ?? {};
    for (const { index, state } of segments) {
      if (state !== SegmentState.Pending && state !== SegmentState.Uploaded) {
        this.setSegment(index, { state: SegmentState.Pending });
      }
    }
  }

  private async prepare(): Promise<void> {
    const { assetId, chunks, rendition, thumbnails, pdtAnchorEpochMs } = this;
    const { analysis, drmEnabled, earlier, isResume } = this.options;
    const { signal } = this.lifetime;
    const { name: fileName, size: fileSize } = analysis.source.file;
    if (drmEnabled) await rendition.enableDrm();
    else console.info("[HLS] DRM off at upload start — clear/ only");
    uploadQueue.updateItem(assetId, { useDrm: rendition.drmSignalled });

    await rendition.urlWindow.requestInitialUploadUrls(rendition.drmSignalled);
    const plan = { assetId, fileName, fileSize, sourceDuration: analysis.duration, chunks, pdtAnchorEpochMs };
    const { confirmed, resume } = await verifyUploadOnServer(plan, earlier, signal);
    const initUrl = (await rendition.urlWindow.resolveUploadUrl(INIT_NAME)).fileUrl;
    signal.throwIfAborted();
    this.isVerified = true;
    rendition.adopt(confirmed);
    if (resume) {
      for (const index of resume.thumbs) thumbnails.uploadedThumbs.add(index);
      thumbnails.thumbRes = resume.thumbRes;
    }
    rendition.anchor = resume && resumeSeekTarget(resume) !== undefined ? resume.anchor : 0;
    sharedStore.set(patchProgressiveSessionAtom, assetId, { initUrl });
    for (const index of confirmed) {
      const s3Url = initUrl.replace(INIT_NAME, segmentObjectName(index));
      this.setSegment(index, { state: SegmentState.Uploaded, s3Url });
    }
    this.reportProgress();
    console.info(
      `[chunked-transmux] file=${fileName} size=${(fileSize / 1024 ** 2).toFixed(1)}MB chunks=${chunks.length} targetChunkDuration=${analysis.targetChunkDuration}`,
    );

    this.watchForStall();
    const isKnown = isResume && resume !== undefined;
    await this.announceIfPlayable(isKnown ? 1 : PLAYABLE_SEGMENTS, { isKnown });
    void this.uploadRest("main", this.sweep.signal);
  }

  private watchForStall(): void {
    const beat = () => {
      this.lastProgressAt = performance.now();
    };
    beat();
    const stopListening = onUploadProgress(beat);
    const stopWatchdog = startUploadWatchdog({
      ...uploadWatchdogSettings(),
      lastProgressAt: () => {
        if (this.encoder.waitsForTurn) beat();
        return this.lastProgressAt;
      },
      step: () => this.step,
      isOver: () => this.finalized,
      onStall: (error) => this.restartAfterStall(error),
    });
    this.lifetime.signal.addEventListener("abort", () => {
      stopListening();
      stopWatchdog();
    });
  }

  private restartAfterStall(error: UploadStalledError): void {
    console.warn(`[HLS] ${error.message} — restarting from the segments the server confirmed`);
    noteUploadStall(this.assetId, {
      stalledMs: error.idleMs,
      step: error.step,
      segmentIndex: this.missing(this.chunks)[0]?.index ?? 0,
      segmentsUploaded: this.confirmedCount,
      segmentCount: this.chunks.length,
    });
    this.end(error);
  }

  /** Whether or not the target's segments get through, the rest of the file follows in the background. */
  private async uploadTargetRun(target: number, signal: AbortSignal): Promise<void> {
    this.resetSegments();
    this.reportProgress();
    try {
      const targetRun = this.chunks.slice(this.rendition.anchor, target + SEGMENTS_AFTER_TARGET + 1);
      await this.uploadInOrder(targetRun, "seek", signal);
      await this.publishPlaylists();
      signal.throwIfAborted();
    } finally {
      if (!signal.aborted) void this.uploadRest("seek", signal);
    }
  }

  private waitForProtectedCopies(target: number, signal: AbortSignal, log: (text: string) => void) {
    const probe = async (timeoutMs: number) => {
      const needed = this.chunks.slice(target, target + 2);
      const ready = await Promise.all(
        needed.map(({ index }) => damApi.encSegmentReady(this.assetId, index, timeoutMs)),
      );
      return ready.every(Boolean);
    };
    return waitForEncryptedSegments({ probe, signal, log });
  }

  /** From the anchor to the end, then the gaps before it, then whatever failed; then completes the upload. */
  private async uploadRest(pass: Pass, signal: AbortSignal): Promise<void> {
    const { anchor } = this.rendition;
    const order = [...this.chunks.slice(anchor), ...this.chunks.slice(0, anchor)];
    try {
      await this.uploadInOrder(order, pass, signal);
      await this.uploadInOrder(order, "completion", signal);
      signal.throwIfAborted();
      await this.finalize();
    } catch (error) {
      if (!signal.aborted) this.end(error);
    }
  }

  private async uploadInOrder(
    order: readonly ChunkPlanEntry[],
    pass: Pass,
    signal: AbortSignal,
  ): Promise<void> {
    signal.throwIfAborted();
    const missing = this.missing(order);
    const failed = new Set<number>();
    const onFailure = (index: number, error: unknown) => {
      this.setSegment(index, { state: SegmentState.Failed, error: errorMessage(error) });
      // Without a limit, a lost connection would keep the whole file in memory, and a file that has become
      // unreadable would cost a fresh FFmpeg instance for each of its chunks.
      if (pass === "completion" || this.encoder.reachBound(failed.add(index))) this.end(error);
    };

    this.encoder.feed(missing);
    let pending: Promise<void> | undefined;
    let uploading: number | undefined;
    for (const chunk of missing) {
      this.step = `presigned URLs for segment ${chunk.index}`;
      await this.rendition.urlWindow.topup(chunk.index);
      const segment = await this.encode(chunk, pass, signal).catch((error) => {
        signal.throwIfAborted();
        console.error(`[chunked-transmux] chunk ${chunk.index}: ✗ FAILED`, error);
        // A seek gets its answer even if one of its chunks can't be encoded.
        if (pass !== "seek") throw error;
        onFailure(chunk.index, error);
        return undefined;
      });
      if (pending) this.step = `uploading segment ${uploading}`;
      await pending;
      signal.throwIfAborted();
      uploading = chunk.index;
      pending =
        segment &&
        this.uploadEncodedSegment(chunk, segment, signal).catch((error) => {
          if (signal.aborted) return;
          console.error(`[HLS] ❌ Upload chunk ${chunk.index} failed:`, error);
          onFailure(chunk.index, error);
        });
    }
    await pending;
    signal.throwIfAborted();
  }

  private async encode(chunk: ChunkPlanEntry, pass: Pass, signal: AbortSignal): Promise<EncodedSegment> {
    const { index } = chunk;
    signal.throwIfAborted();
    this.step = `encoding segment ${index}`;
    if (pass === "seek") this.setSegment(index, { state: SegmentState.Processing });
    const segment = await this.encoder.encodeChunk(chunk);
    signal.throwIfAborted();
    this.lastProgressAt = performance.now();
    if (pass === "seek") this.setSegment(index, { state: SegmentState.Local, localBlob: segment.blob });
    return segment;
  }

  private async uploadEncodedSegment(chunk: ChunkPlanEntry, segment: EncodedSegment, signal: AbortSignal) {
    const { index } = chunk;
    const startedAt = performance.now();
    const reminder = setInterval(() => {
      const seconds = Math.round((performance.now() - startedAt) / 1000);
      console.warn(`[HLS] segment ${index} upload still pending after ${seconds} s`);
    }, PENDING_WARNING_MS);
    this.step = `uploading segment ${index}`;
    // Thumbnails would show a protected file in the clear.
    if (!this.options.drmEnabled) this.thumbnails.add(chunk, segment.blob);
    const bytes = await this.rendition
      .putSegment(chunk, segment, signal)
      .finally(() => clearInterval(reminder));
    const s3Url = (await this.rendition.urlWindow.resolveUploadUrl(segmentObjectName(index))).fileUrl;
    this.lifetime.signal.throwIfAborted();

    this.encoder.release(index);
    this.setSegment(index, { state: SegmentState.Uploaded, s3Url });
    noteUploadedBytes(this.assetId, bytes);
    this.reportProgress();
    if (signal.aborted) return;
    this.uploadsSincePublish += 1;
    await this.announceIfPlayable(PLAYABLE_SEGMENTS);
    if (this.uploadsSincePublish >= UPLOADS_PER_PUBLISH) {
      this.publishPlaylists().catch((error) => {
        if (!this.lifetime.signal.aborted) console.warn("[HLS] playlist publish failed:", error);
      });
    }
  }

  /** The file counts as playable only once the service knows it; after a failure the next segment tries again. */
  private async announceIfPlayable(neededSegments: number, { isKnown = false } = {}): Promise<void> {
    if (this.playableAnnounced || this.confirmedCount < neededSegments) return;
    this.playableAnnounced = true;
    try {
      await this.publishPlaylists();
      // Before the reload the service was told whether the file is protected.
      await this.completeHLSUpload(isKnown ? undefined : this.options.drmEnabled);
    } catch (error) {
      if (!this.lifetime.signal.aborted) console.error("[HLS] completeHLSUpload failed:", error);
      this.playableAnnounced = false;
    }
    if (this.playableAnnounced && !this.lifetime.signal.aborted) this.options.onPlayable();
  }

  private async finalize(): Promise<void> {
    this.finalized = true;
    // The whole file is there, wherever a seek had moved the upload.
    this.rendition.anchor = 0;
    await this.thumbnails.settle();
    await this.rendition.publishPlaylists(this.thumbnails, { isFinal: true });
    await this.rendition.completeDrmEncryptNotifier();
    await retryAsync(
      () => this.completeHLSUpload(this.options.drmEnabled),
      serviceRetries(this.lifetime.signal),
    );
    this.isComplete = !this.lifetime.signal.aborted;
    this.end();
    // Late seeks need only the plan, and a rewrapped file takes up to 1 GiB.
    this.options.analysis.source.file = this.options.file;
  }

  private async publishPlaylists(): Promise<void> {
    this.uploadsSincePublish = 0;
    if (!this.finalized) await this.rendition.publishPlaylists(this.thumbnails);
  }

  /** Sent when the file becomes playable, and again at the end. */
  private async completeHLSUpload(drmEnabled: boolean | undefined): Promise<void> {
    const { analysis } = this.options;
    this.lifetime.signal.throwIfAborted();
    await damApi.completeHLSUpload({
      assetId: this.assetId,
      totalSegments: this.chunks.length,
      duration: analysis.duration,
      fileName: analysis.source.file.name,
      fileSize: analysis.source.file.size,
      drmEnabled,
      sourceMedia: { ...analysis.sourceMedia, videoTranscoded: analysis.convertMode === "transcode" },
    });
  }

  private missing(chunks: readonly ChunkPlanEntry[]): ChunkPlanEntry[] {
    return chunks.filter(({ index }) => !this.rendition.s3Uploaded.has(index));
  }

  /** A sweep that a seek has superseded can still get a segment confirmed; nothing takes that back. */
  private setSegment(segmentIndex: number, update: SegmentUpdate): void {
    if (update.state !== SegmentState.Uploaded && this.rendition.s3Uploaded.has(segmentIndex)) return;
    sharedStore.set(updateSegmentStateAtom, { sessionId: this.assetId, segmentIndex, ...update });
  }

  private reportProgress(): void {
    const { progress } = this;
    if (!progress || this.lifetime.signal.aborted) return;
    this.options.onProgress(progress);
    uploadQueue.updateItem(this.assetId, {
      progress: Math.round((this.confirmedCount / this.chunks.length) * 100),
    });
  }
}
