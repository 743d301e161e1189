import { rememberSourceMedia } from "../../../analytics/damPublishProps";
import { delay } from "../../../lib/delay";
import { errorMessage } from "../../../lib/errorMessage";
import { encodeIndexRanges } from "../../../lib/indexRanges";
import { analyzeSource, checkSource, type SourceAnalysis } from "../../../media/analyzeSource";
import { isHevcFourcc } from "../../../media/container/fourcc";
import { isSourceAnalysisError } from "../../../media/container/sourceAnalysisError";
import { isReadable } from "../../../media/container/sourceFile";
import { terminateFFmpeg } from "../../../media/ffmpeg/sharedFfmpeg";
import { progressiveSeekHandlerAtom } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import { announceUploadComplete } from "../../../stores/uploadComplete";
import { noteUploadedVersion } from "../../../stores/uploadedVersions";
import type { ResumeState, UploadFile } from "../../../stores/uploadQueueState";
import { noteViewerLoss } from "../../../stores/viewerLosses";
import { uploadQueue } from "../queue/uploadQueue";
import { ReadGrant } from "../resume/ReadGrant";
import {
  createProgressiveSessionAtom,
  type ProgressiveUploadSession,
  segmentPlanOf,
} from "./progressiveSession";
import { Upload } from "./Upload";
import { UploadRun } from "./UploadRun";
import {
  beginUploadAnalytics,
  trackUploadFailure,
  trackUploadPlayable,
  trackUploadReady,
  trackUploadStart,
} from "./uploadAnalytics";
import { UploadStalledError } from "./uploadWatchdog";

const READ_CHECK_MS = 60_000;

export interface HlsSegmenterEvents {
  /** A segment that a seek has asked for is encoded. */
  onSegmentReady?(index: number, blob: Blob): void;
  /** Once per run, when viewers can start. */
  onPlaybackReady(): void;
  /** The run has ended by then. `confirmedSegments` tells a caller that restarts whether the upload advances. */
  onError(error: unknown, confirmedSegments: number): void;
}

/** Turns one local file at a time into HLS in storage, and keeps its queue item in step. */
export class HlsSegmenter {
  private running: { assetId: string; runAbort: AbortController } | undefined;

  constructor(private readonly events: HlsSegmenterEvents) {}

  get isRunning(): boolean {
    return this.running !== undefined;
  }

  /** Rejects for a file that a run would refuse, if that can be told at once. */
  check(file: UploadFile): Promise<void> {
    return checkSource(file);
  }

  /** Resolves with the session once the upload is complete; with null if it failed, was stopped or refused. */
  async startSegmentation(
    file: UploadFile,
    assetId: string,
    resume?: ResumeState,
    options: { drmEnabled?: boolean } = {},
  ): Promise<ProgressiveUploadSession | null> {
    if (this.running) return null;
    const runAbort = new AbortController();
    const { signal } = runAbort;
    this.running = { assetId, runAbort };
    const upload = Upload.of(assetId, options.drmEnabled ?? false);
    const { drmEnabled } = upload;
    beginUploadAnalytics(assetId, file, { resume: resume !== undefined, drm: drmEnabled });
    // The file may have been picked again.
    const grant = ReadGrant.of(assetId, file, resume?.source);
    void grant.request();

    try {
      // A restart must not rewrap a large file again, nor need FFmpeg's files from a service that is down.
      const analysis =
        upload.run?.analysisFor(file, drmEnabled) ??
        (await whileReadable(file, analyzeSource(file, { drmEnabled, signal })));
      signal.throwIfAborted();
      describeUpload(assetId, analysis);
      const segmentPlan = segmentPlanOf(analysis.chunks, analysis.duration);
      const session = sharedStore.set(createProgressiveSessionAtom, {
        assetId,
        fileName: file.name,
        segmentPlan,
      });
      const run = new UploadRun({
        assetId,
        file,
        analysis,
        drmEnabled,
        earlier: upload.run?.progress ?? resume,
        isResume: resume !== undefined,
        signal,
        onProgress: ({ segments, thumbs, ...progress }) =>
          grant.persistResumeRecord({
            ...progress,
            segments: encodeIndexRanges(segments),
            thumbs: encodeIndexRanges(thumbs),
            drm: drmEnabled,
          }),
        onPlayable: () => {
          trackUploadPlayable(assetId);
          this.events.onPlaybackReady();
          uploadQueue.tell(assetId, { type: "playable" });
        },
        onSegmentReady: (index, blob) => this.events.onSegmentReady?.(index, blob),
      });
      upload.run = run;
      // It outlives the run, so that viewers can seek in a film that waits for its turn.
      const handler = (assetTimeSec: number) => this.handleSeek(assetId, assetTimeSec);
      sharedStore.set(progressiveSeekHandlerAtom, { assetId, handler });
      await run.done;
      signal.throwIfAborted();

      const { localFilePath: path, addedAt } = uploadQueue.getItemById(assetId) ?? {};
      noteUploadedVersion(assetId, { modifiedAt: file.lastModified, size: file.size, path, addedAt });
      // Its plan, its URLs and a rewrapped copy take much memory, and nobody needs them any more.
      upload.end();
      announceUploadComplete(assetId);
      trackUploadReady(assetId, { segments: analysis.chunks.length, durationSec: analysis.duration });
      this.running = undefined;
      // Last, because it starts the next file.
      uploadQueue.tell(assetId, { type: "completed" });
      return session;
    } catch (error) {
      if (signal.aborted) console.info("[HLS] a replaced upload run ended:", errorMessage(error));
      else this.reportFailure(assetId, file, error);
      return null;
    }
  }

  /** `localPosition` is the time's place in a playlist that lists every segment before it. */
  async handleSeek(sessionId: string, assetTimeSec: number): Promise<{ localPosition: number }> {
    // Also into a film that waits for its turn: it goes on there.
    return (await Upload.find(sessionId)?.run?.handleSeek(assetTimeSec)) ?? { localPosition: 0 };
  }

  /** Ends the run but keeps the read grant and the resume record. */
  abortRun(): void {
    this.running?.runAbort.abort();
    this.running = undefined;
  }

  /** Ends the running upload for good, with its workers. */
  stopSegmentation(): void {
    if (this.running) this.discard(this.running.assetId);
    terminateFFmpeg();
  }

  /** Ends an upload for good, whether it runs or waits. */
  discard(assetId: string): void {
    if (this.running?.assetId === assetId) this.abortRun();
    Upload.find(assetId)?.end();
    sharedStore.set(progressiveSeekHandlerAtom, { assetId, handler: null });
  }

  private reportFailure(assetId: string, file: UploadFile, error: unknown): void {
    this.abortRun();
    if (!(error instanceof UploadStalledError)) {
      const detail = isSourceAnalysisError(error) ? [`${error.message} (${error.detail})`] : [];
      console.error("[HLS] ❌ Failed:", ...detail, error);
      trackUploadFailure(assetId, error, file.name);
    }
    this.events.onError(error, Upload.find(assetId)?.run?.confirmedCount ?? 0);
  }
}

/** A read that hangs has no time limit of its own, and the other films would wait for it. */
async function whileReadable<Result>(file: UploadFile, work: Promise<Result>): Promise<Result> {
  const end = new AbortController();
  const watch = async (): Promise<never> => {
    for (;;) {
      await delay(READ_CHECK_MS, end.signal);
      if (!(await isReadable(file))) throw new DOMException("The file doesn't respond", "NotReadableError");
    }
  };
  return Promise.race([work, watch()]).finally(() => end.abort());
}

function describeUpload(assetId: string, analysis: SourceAnalysis): void {
  const { sourceMedia, convertMode, duration, warning, source } = analysis;
  rememberSourceMedia(assetId, sourceMedia);
  trackUploadStart(assetId, sourceMedia, convertMode, duration);
  const isH265 = isHevcFourcc(source.movie.videoTrack?.codecFourCC);
  if (isH265 && convertMode === "remux") noteViewerLoss(assetId, { isH265 });
  uploadQueue.updateItem(assetId, {
    sourceMedia,
    convertMode,
    duration,
    warning,
    fileSize: source.file.size,
  });
}
