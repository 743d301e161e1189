import { backoffMs } from "../../../lib/backoff";
import { errorMessage } from "../../../lib/errorMessage";
import { isVideoFileName } from "../../../lib/fileNames";
import { mayPass } from "../../../lib/retry";
import { UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";
import { isSourceAnalysisError } from "../../../media/container/sourceAnalysisError";
import { preventFreezing } from "../../../platform/preventFreezing";
import { drmActiveAtom } from "../../../policy/securityState";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType, SourceType } from "../../../stores/vocabulary";
import { offerSource } from "../../../streaming/sources";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { toast } from "../../../ui/toast";
import type { HlsSegmenter } from "../engine/HlsSegmenter";
import { DrmUploadError } from "../engine/UploadedRendition";
import { endStallTracking } from "../engine/uploadAnalytics";
import { stallStepClass, UploadStalledError } from "../engine/uploadWatchdog";
import { isOutage } from "../transport/retryAsync";
import { PlanLockedError } from "../transport/verifyUpload";
import { uploadQueue } from "./uploadQueue";

const FIRST_PAUSE_MS = 1_000;
const MAX_PAUSE_MS = 30_000;
/** Runs in a row that confirm no new segment. Outages don't count: they heal, however long they last. */
const MAX_FRUITLESS_RUNS = 5;

export interface UploadEngine {
  start: HlsSegmenter["startSegmentation"];
  cleanup(): void;
}

/** The item that holds the one upload slot, also during a pause between two of its runs. */
interface CurrentUpload {
  id: string;
  fileName: string;
  confirmedSegments: number;
  /** Since the last run that confirmed a new segment. */
  failedRuns: number;
  fruitlessRuns: number;
  /** Only the first run that makes the file playable selects it: later ones would bring back what was deselected. */
  isPlayable?: boolean;
  pause?: ReturnType<typeof setTimeout>;
  allowFreezing(): void;
}

/** Uploads the queue's local files one at a time, restarts those that fail, and selects each once it is playable. */
export class UploadQueueProcessor {
  private engine: UploadEngine | undefined;
  private current: CurrentUpload | undefined;

  /** Returns the stop function, which puts an unfinished item back for the next processor. */
  run(engine: UploadEngine): () => void {
    this.engine = engine;
    const unsubscribe = sharedStore.sub(uploadQueueAtom, () => this.followQueue());
    uploadQueue.registerAbortCallback(this.cancelCurrentUpload);
    this.followQueue();
    return () => {
      unsubscribe();
      uploadQueue.registerAbortCallback(null);
      if (this.current) uploadQueue.updateItem(this.current.id, { status: "queued" });
      this.clearCurrent();
    };
  }

  readonly cancelCurrentUpload = (): void => {
    if (this.current) uploadQueue.removeFromQueue(this.current.id);
  };

  readonly onPlaybackReady = (): void => {
    if (!this.current || this.current.isPlayable) return;
    this.current.isPlayable = true;
    const { id: assetId, fileName: name } = this.current;
    const damFile = { assetId, name, damType: DamType.LOCAL };
    if (!offerSource({ type: SourceType.DAM, damFile })) return;
    streamingStoreActions.setPlaybackState({
      currentTime: 0,
      duration: 0,
      isPlaying: false,
      isLooping: false,
    });
  };

  readonly onError = (error: unknown, confirmedSegments: number): void => {
    const { current } = this;
    if (!current) return;
    const hasAdvanced = confirmedSegments > current.confirmedSegments;
    const isRestart = current.confirmedSegments > 0 || current.failedRuns > 0;
    // During the outage that caused this restart, a failed key request says nothing about the key.
    const isKeyOutage = isRestart && error instanceof DrmUploadError && mayPass(error.cause);
    if (hasAdvanced) Object.assign(current, { confirmedSegments, failedRuns: 0, fruitlessRuns: 0 });
    else current.failedRuns += 1;
    const isNoFaultOfFile = isOutage(isKeyOutage ? error.cause : error) || isStalledOnNetwork(error);
    if (!hasAdvanced && !isNoFaultOfFile) current.fruitlessRuns += 1;

    const hasFailed = (isPermanent(error) && !isKeyOutage) || current.fruitlessRuns >= MAX_FRUITLESS_RUNS;
    if (error instanceof UploadStalledError && !hasFailed) {
      console.warn("[UploadQueue] upload stalled — restarting it:", error);
    } else {
      showFailure(error);
    }
    if (hasFailed) {
      endStallTracking(current.id, "failed");
      uploadQueue.updateItem(current.id, { status: "failed", error: errorMessage(error) });
      return;
    }
    this.restartAfter(hasAdvanced ? 0 : backoffMs(current.failedRuns, FIRST_PAUSE_MS, MAX_PAUSE_MS));
  };

  private followQueue(): void {
    if (this.current) {
      const item = uploadQueue.getItemById(this.current.id);
      if (item && item.status !== "completed" && item.status !== "failed") return;
      if (!item) endStallTracking(this.current.id, "failed");
      this.clearCurrent();
      if (!item) this.engine?.cleanup();
    }
    const next = sharedStore.get(uploadQueueAtom).find(isStartable);
    if (!next) return;
    this.current = {
      id: next.id,
      fileName: next.fileName,
      confirmedSegments: 0,
      failedRuns: 0,
      fruitlessRuns: 0,
      allowFreezing: preventFreezing(),
    };
    void this.start(this.current);
  }

  private async start(current: CurrentUpload): Promise<void> {
    const item = uploadQueue.getItemById(current.id);
    if (!item?.file) return;
    current.pause = undefined;
    const drmEnabled = item.useDrm ?? sharedStore.get(drmActiveAtom);
    const begun = { status: "uploading", hasBegun: true } as const;
    uploadQueue.updateItem(item.id, { ...begun, progress: 0, useDrm: drmEnabled });
    await this.engine?.start(item.file, item.id, item.resume, { drmEnabled });
    // The engine refused to start, or was stopped from outside: the item must not stay "uploading".
    if (this.current === current && current.pause === undefined) this.restartAfter(FIRST_PAUSE_MS);
  }

  private restartAfter(pauseMs: number): void {
    const { current } = this;
    if (!current) return;
    current.pause = setTimeout(() => void this.start(current), pauseMs);
    uploadQueue.updateItem(current.id, { status: "queued", error: null });
  }

  private clearCurrent(): void {
    clearTimeout(this.current?.pause);
    this.current?.allowFreezing();
    this.current = undefined;
  }
}

/** Some video formats, such as MXF, have no media type. The engine refuses what it can't read. */
function isStartable({ status, source, file, uploadDeferred, waitsForUplink }: UploadQueueItem): boolean {
  if (status !== "queued" || source !== DamType.LOCAL || !file || uploadDeferred || waitsForUplink)
    return false;
  return file.type.startsWith("video/") || isVideoFileName(file.name);
}

function isStalledOnNetwork(error: unknown): boolean {
  const step = error instanceof UploadStalledError && stallStepClass(error.step);
  return step === "uploading" || step === "presigned_urls";
}

const isRefusedFile = (error: unknown) =>
  error instanceof UnsupportedCodecError || isSourceAnalysisError(error);

function isPermanent(error: unknown): boolean {
  return isRefusedFile(error) || error instanceof DrmUploadError || error instanceof PlanLockedError;
}

function showFailure(error: unknown): void {
  console.error("[UploadQueue] ❌ Progressive HLS error:", error);
  if (isRefusedFile(error))
    toast.error("Can't upload this file", errorMessage(error), { group: "hls-upload-codec-reject" });
  else toast.error("Upload failed", errorMessage(error), { group: "hls-upload-error" });
}
