import { untilAborted } from "../../../../src/shared/untilAborted";
import { damApi } from "../../../api/damApi";
import { errorMessage } from "../../../lib/errorMessage";
import type { SourceAnalysis } from "../../../media/analyzeSource";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { SeekSupersededError } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import type { UploadFile } from "../../../stores/uploadQueueState";
import { uploadQueue } from "../queue/uploadQueue";
import { resumeSeekTarget, type UploadProgress } from "../resume/resumeRecord";
import { INIT_NAME } from "../transport/objectNames";
import { retryAsync } from "../transport/retryAsync";
import { serviceRetries, verifyUploadOnServer } from "../transport/verifyUpload";
import { waitForEncryptedSegments } from "../transport/waitForEncryptedSegments";
import { createPaceMeter } from "./paceMeter";
import {
  adoptStoredSegmentsAtom,
  PLAYABLE_SEGMENTS,
  resetSegmentsAtom,
  SegmentState,
  type SegmentUpdate,
  storedAt,
  updateSegmentStateAtom,
} from "./progressiveSession";
import { type EncodedSegment, SegmentEncoder } from "./SegmentEncoder";
import { SegmentThumbnails } from "./SegmentThumbnails";
import { UploadedRendition } from "./UploadedRendition";
import { UploadLoop } from "./UploadLoop";
import { noteUploadedBytes, noteUploadStall } from "./uploadAnalytics";
import { startUploadWatchdog, type UploadStalledError, uploadWatchdogSettings } from "./uploadWatchdog";

const UPLOADS_PER_PUBLISH = 3;
const PENDING_WARNING_MS = 15_000;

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
  /** Ends the run, with all that it has begun. To be aborted after a failure, too, but not after completion. */
  signal: AbortSignal;
  onProgress(progress: UploadProgress): void;
  onPlayable(): void;
  /** A segment that a seek has asked for is encoded. */
  onSegmentReady(index: number, blob: Blob): void;
}

/** One attempt to upload an analysed file. It continues from what the service holds, and seeks change its order. */
export class UploadRun {
  readonly assetId: string;
  private readonly chunks: readonly ChunkPlanEntry[];
  private readonly encoder: SegmentEncoder;
  private readonly rendition: UploadedRendition;
  private readonly thumbnails: SegmentThumbnails;
  private readonly loop: UploadLoop<EncodedSegment>;
  private readonly pdtAnchorEpochMs: number;
  private readonly prepared: Promise<void>;
  /** Resolves when the service has sealed the file; rejects when the run fails or is ended. */
  readonly done: Promise<void>;

  private reported: UploadProgress | undefined;
  /** When the latest encode ended, or the latest wait for one began. */
  private encodedAt = performance.now();
  private playableAnnounced: Promise<void> | undefined;
  private uploadsSincePublish = 0;
  private initUrl = "";
  private seekCount = 0;
  /** Seeks whose segments are not stored yet. */
  private openSeeks = 0;
  private isCopyDropped = false;
  private readonly measurePace = createPaceMeter();

  constructor(private readonly options: UploadRunOptions) {
    const { assetId, analysis, earlier, signal } = options;
    this.assetId = assetId;
    this.chunks = analysis.chunks;
    this.reported = earlier;
    this.pdtAnchorEpochMs = earlier?.pdtAnchorEpochMs ?? Date.now();
    this.encoder = new SegmentEncoder(analysis, signal);
    this.rendition = new UploadedRendition(assetId, analysis, signal);
    this.thumbnails = new SegmentThumbnails({
      analysis,
      urlWindow: this.rendition.urlWindow,
      signal,
      onUploaded: () => this.reportProgress(),
    });
    this.loop = this.createLoop(earlier?.anchor ?? 0);
    this.prepared = this.prepare();
    this.done = untilAborted(this.run(), signal).finally(() => {
      this.encoder.close();
      sharedStore.set(resetSegmentsAtom, assetId);
    });
  }

  get confirmedCount(): number {
    return this.rendition.s3Uploaded.size;
  }

  /** What the next run continues from. */
  get progress(): UploadProgress | undefined {
    return this.reported && { ...this.reported, anchor: this.loop.anchor };
  }

  /** For the next run of the same file. */
  analysisFor(file: UploadFile, drmEnabled: boolean): SourceAnalysis | undefined {
    const { options, isCopyDropped } = this;
    const isSame = options.file === file && options.drmEnabled === drmEnabled;
    return isSame && !isCopyDropped ? options.analysis : undefined;
  }

  /** For a film that waits for another one: its next run rewraps it again. */
  dropCopy(): void {
    const { analysis, file } = this.options;
    if (analysis.source.file === file) return;
    analysis.source.file = file;
    this.isCopyDropped = true;
  }

  /** Uploads the segments around a time first. Rejects with `SeekSupersededError` when a newer seek comes. */
  async handleSeek(assetTimeSec: number): Promise<{ localPosition: number }> {
    const target = this.chunks.find(
      ({ startTime, duration }) => startTime <= assetTimeSec && assetTimeSec < startTime + duration,
    );
    if (!target) return { localPosition: 0 };
    const before = this.chunks.slice(0, target.index).reduce((sum, { duration }) => sum + duration, 0);
    const localPosition = before + assetTimeSec - target.startTime;
    await this.prepared.catch(() => {});

    const number = ++this.seekCount;
    const log = (text: string) => console.info(`[Seek] gen ${number}: ${text}`);
    log(`${assetTimeSec.toFixed(2)} s → segment ${target.index}`);
    const startedAt = performance.now();
    const stored = this.loop.seekTo(target.index, new SeekSupersededError(number - 1, number));
    const { seek } = this.loop;
    this.openSeeks += 1;
    try {
      await stored.finally(() => {
        this.openSeeks -= 1;
      });
      await this.publishPlaylists();
      const elapsedMs = (performance.now() - startedAt).toFixed(0);
      log(`target run uploaded in ${elapsedMs} ms → local ${localPosition.toFixed(2)} s`);
      if (this.rendition.drmSignalled) await this.waitForProtectedCopies(target.index, seek, log);
      seek.throwIfAborted();
    } catch (error) {
      if (error instanceof SeekSupersededError) {
        console.info(`[Seek] ${error.message}`);
        throw error;
      }
      // The next run starts there.
      console.warn(`[Seek] gen ${number} failed:`, error);
    }
    return { localPosition };
  }

  private async run(): Promise<void> {
    await this.prepared;
    const stalled = new Promise<never>((_, reject) => this.watchForStall(reject));
    await Promise.race([this.loop.run(), stalled]);
    await this.playableAnnounced;
    await this.finalize();
  }

  private async prepare(): Promise<void> {
    const { assetId, chunks, rendition, thumbnails, pdtAnchorEpochMs } = this;
    const { analysis, drmEnabled, earlier, isResume, signal } = this.options;
    const { name: fileName, size: fileSize } = analysis.source.file;
    if (drmEnabled) await rendition.enableDrm();
    else console.info("[HLS] DRM off at upload start — clear/ only");
    uploadQueue.updateItem(assetId, { useDrm: rendition.drmSignalled });

    await rendition.urlWindow.requestInitialUploadUrls(rendition.drmSignalled);
    const plan = { assetId, fileName, fileSize, sourceDuration: analysis.duration, chunks, pdtAnchorEpochMs };
    const { confirmed, resume } = await verifyUploadOnServer(plan, earlier, signal);
    this.initUrl = (await rendition.urlWindow.resolveUploadUrl(INIT_NAME)).fileUrl;
    signal.throwIfAborted();
    rendition.adopt(confirmed);
    if (resume) {
      for (const index of resume.thumbs) thumbnails.uploadedThumbs.add(index);
      thumbnails.thumbRes = resume.thumbRes;
    }
    const resumeAnchor = resume && resumeSeekTarget(resume) !== undefined ? resume.anchor : 0;
    this.loop.anchor = resumeAnchor;
    sharedStore.set(adoptStoredSegmentsAtom, assetId, this.initUrl, confirmed);
    this.reportProgress();
    console.info(
      `[chunked-transmux] file=${fileName} size=${(fileSize / 1024 ** 2).toFixed(1)}MB chunks=${chunks.length} targetChunkDuration=${analysis.targetChunkDuration}`,
    );
    const isKnown = isResume && resume !== undefined;
    this.announceIfPlayable(isKnown ? 1 : PLAYABLE_SEGMENTS, { isKnown });
  }

  private createLoop(anchor: number): UploadLoop<EncodedSegment> {
    const { chunks, encoder, rendition } = this;
    const chunkAt = (index: number) => chunks[index] as ChunkPlanEntry;
    return new UploadLoop(
      {
        count: chunks.length,
        stored: rendition.s3Uploaded,
        workAhead: (order, unconfirmed) => encoder.feed(order.map(chunkAt), unconfirmed),
        encode: async (index) => {
          const segment = await encoder.encodeChunk(chunkAt(index));
          this.encodedAt = performance.now();
          return segment;
        },
        uploadEncodedSegment: (index, segment, signal) => this.put(chunkAt(index), segment, signal),
        recordUploadedSegment: (index, segment) => this.confirm(chunkAt(index), segment),
        fillMemory: (indices) => encoder.reachBound(indices),
      },
      anchor,
      this.options.signal,
    );
  }

  /** Only encoding is watched: each request has a time limit of its own. */
  private watchForStall(onStall: (error: UploadStalledError) => void): void {
    startUploadWatchdog({
      ...uploadWatchdogSettings(),
      lastProgressAt: () => {
        if (this.loop.encoding === undefined || this.encoder.waitsForTurn) this.encodedAt = performance.now();
        return this.encodedAt;
      },
      step: () => (this.loop.encoding === undefined ? undefined : `encoding segment ${this.loop.encoding}`),
      isOver: () => this.options.signal.aborted || this.loop.isWhole,
      onStall: (error) => {
        console.warn(`[HLS] ${error.message} — restarting from the segments the server confirmed`);
        noteUploadStall(this.assetId, {
          stalledMs: error.idleMs,
          step: error.step,
          segmentIndex: this.chunks.findIndex(({ index }) => !this.rendition.s3Uploaded.has(index)),
          segmentsUploaded: this.confirmedCount,
          segmentCount: this.chunks.length,
        });
        onStall(error);
      },
    });
  }

  private async put(chunk: ChunkPlanEntry, segment: EncodedSegment, signal: AbortSignal): Promise<void> {
    const { index } = chunk;
    const startedAt = performance.now();
    const reminder = setInterval(() => {
      const seconds = Math.round((performance.now() - startedAt) / 1000);
      console.warn(`[HLS] segment ${index} upload still pending after ${seconds} s`);
    }, PENDING_WARNING_MS);
    this.setSegment(index, { state: SegmentState.Local, localBlob: segment.blob });
    if (this.openSeeks > 0) this.options.onSegmentReady(index, segment.blob);
    // Thumbnails would show a protected file in the clear.
    if (!this.options.drmEnabled) this.thumbnails.add(chunk, segment.blob);
    try {
      await this.rendition.putSegment(index, segment, signal);
    } catch (error) {
      if (signal.aborted) this.setSegment(index, { state: SegmentState.Pending });
      else this.reportSegmentFailure(index, error);
      throw error;
    } finally {
      clearInterval(reminder);
    }
  }

  private async confirm(chunk: ChunkPlanEntry, segment: EncodedSegment): Promise<void> {
    const { index } = chunk;
    try {
      await this.rendition.confirmSegment(chunk, segment, this.loop.anchor);
    } catch (error) {
      this.reportSegmentFailure(index, error);
      throw error;
    }
    this.encoder.release(index);
    this.setSegment(index, storedAt(this.initUrl, index));
    noteUploadedBytes(this.assetId, segment.blob.size);
    this.reportProgress(this.measurePace(chunk.duration));
    this.announceIfPlayable(PLAYABLE_SEGMENTS);
    this.uploadsSincePublish += 1;
    if (this.uploadsSincePublish < UPLOADS_PER_PUBLISH) return;
    this.publishPlaylists().catch((error) => {
      if (!this.options.signal.aborted) console.warn("[HLS] playlist publish failed:", error);
    });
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

  /** The file counts as playable only once the service knows it; after a failure the next segment tries again. */
  private announceIfPlayable(neededSegments: number, { isKnown = false } = {}): void {
    if (this.playableAnnounced || this.confirmedCount < neededSegments) return;
    const announce = async () => {
      try {
        await this.rendition.publishPlaylists(this.thumbnails, this.loop.anchor);
        // Before the reload the service was told whether the file is protected.
        await this.completeHLSUpload(isKnown ? undefined : this.options.drmEnabled);
      } catch (error) {
        const what = isKnown ? "[HLS] completeHLSUpload (resume) failed:" : "[HLS] completeHLSUpload failed:";
        if (!this.options.signal.aborted) console.error(what, error);
        this.playableAnnounced = undefined;
        return;
      }
      if (!this.options.signal.aborted) this.options.onPlayable();
    };
    this.playableAnnounced = announce();
  }

  private async publishPlaylists(): Promise<void> {
    this.uploadsSincePublish = 0;
    // The final ones follow.
    if (!this.loop.isWhole) await this.rendition.publishPlaylists(this.thumbnails, this.loop.anchor);
  }

  private async finalize(): Promise<void> {
    // The whole file is there, wherever a seek had moved the upload.
    this.loop.anchor = 0;
    await this.thumbnails.settle();
    await this.rendition.publishPlaylists(this.thumbnails, 0, { isFinal: true });
    await this.rendition.completeDrmEncryptNotifier();
    await retryAsync(
      () => this.completeHLSUpload(this.options.drmEnabled),
      serviceRetries(this.options.signal),
    ).catch((error) => {
      if (!this.options.signal.aborted) console.error("[HLS] final completeHLSUpload failed:", error);
      throw error;
    });
  }

  /** Sent when the file becomes playable, and again at the end. */
  private async completeHLSUpload(drmEnabled: boolean | undefined): Promise<void> {
    const { analysis, signal } = this.options;
    signal.throwIfAborted();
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

  private reportSegmentFailure(index: number, error: unknown): void {
    if (this.options.signal.aborted) return;
    console.error(`[HLS] ❌ Upload chunk ${index} failed:`, error);
    this.setSegment(index, { state: SegmentState.Failed, error: errorMessage(error) });
  }

  /** The next run of the file has taken over the session once this one was ended. */
  private setSegment(segmentIndex: number, update: SegmentUpdate): void {
    if (this.options.signal.aborted) return;
    sharedStore.set(updateSegmentStateAtom, { sessionId: this.assetId, segmentIndex, ...update });
  }

  private reportProgress(pace?: number): void {
    if (this.options.signal.aborted) return;
    this.reported = {
      segments: [...this.rendition.s3Uploaded],
      thumbs: [...this.thumbnails.uploadedThumbs],
      thumbRes: this.thumbnails.thumbRes,
      pdtAnchorEpochMs: this.pdtAnchorEpochMs,
      totalChunks: this.chunks.length,
      anchor: this.loop.anchor,
    };
    this.options.onProgress(this.reported);
    uploadQueue.tell(this.assetId, {
      type: "stored",
      progress: Math.round((this.confirmedCount / this.chunks.length) * 100),
      pace,
    });
  }
}
