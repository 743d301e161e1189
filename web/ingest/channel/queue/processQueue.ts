import { isDrmMediaPackageAsset } from "../../../analytics/drmAssets";
import { type ChannelAnalytics, mediaPackageApi } from "../../../api/mediaPackageApi";
import { delay } from "../../../lib/delay";
import { isFileRefusal, UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";
import { probeMp4SourceMedia } from "../../../media/container/describeSourceMedia";
import { FileChangedError } from "../../../media/container/sourceAnalysisError";
import { isReadable } from "../../../media/container/sourceFile";
import { captureException } from "../../../platform/crashReports";
import { serverNow } from "../../../playback/sync/serverClock";
import { type ChannelProgress, LARGE_FILE_BYTES, NO_PROGRESS } from "../../../stores/mediaPackageProgress";
import { followAtom, sharedStore } from "../../../stores/sharedStore";
import type { SourceMediaDescriptor } from "../../../stores/sourceMedia";
import { currentChannelAtom, isSendingAtom, type MediaPackageItem } from "../../../stores/uploadQueueState";
import { noteViewerLoss } from "../../../stores/viewerLosses";
import { isFileWithKey, isSourceInUse } from "../../../streaming/sources";
import { toast } from "../../../ui/toast";
import { refusalText } from "../../refusalText";
import type { Degradation, PipelineCallbacks, PipelineProgress } from "../pipeline/PipelineRun";
import { checkFile, processFile } from "../pipeline/processFile";
import { readElementDuration } from "../pipeline/readElementDuration";
import { ChannelSink } from "./ChannelSink";
import {
  findMediaPackageItem,
  releaseItemChannel,
  resetMediaPackageProgress,
  updateMediaPackageItem,
  updateMediaPackageQueue,
} from "./mediaPackageState";

const STUCK_AFTER_MS = 60_000;
const HEARTBEAT_MS = 5000;
const METADATA_TIMEOUT_MS = 1500;
const TURN_CHECK_MS = 1000;

const CONVERSION_KINDS = {
  Transcoding: "transcoding",
  Transmuxing: "transmuxing",
  "Preparing audio": "preparing-audio",
} as const;

type ClaimedItem = MediaPackageItem & { file: File; channelId: string };

/** The last sign of life of any run. */
const page = globalThis as { __mpProcessingActive?: number };
/** Of each run, by its item. */
const signsOfLife = new Map<string, number>();

function touchMpProcessing(id: string): void {
  // A late sign from a run that has ended counts for nothing.
  if (!signsOfLife.has(id)) return;
  page.__mpProcessingActive = Date.now();
  signsOfLife.set(id, Date.now());
  if (findMediaPackageItem(id)?.isSilent) updateMediaPackageItem(id, { isSilent: false });
}

/**
 * Whether a film goes into its channel here, and has shown a sign of life within the last minute.
 *
 * @public
 */
export function isMpProcessingActive(): boolean {
  const isActive = Date.now() - (page.__mpProcessingActive ?? -Infinity) < STUCK_AFTER_MS;
  if (!isActive) page.__mpProcessingActive = undefined;
  return isActive;
}

let lastHeartbeat = 0;
let heartbeat: ReturnType<typeof setInterval> | undefined;

/** Lets the others go on without a run that is stuck. One that slept together with its laptop isn't. */
function watchRuns(): void {
  const now = Date.now();
  const sleptMs = Math.max(0, now - lastHeartbeat - HEARTBEAT_MS);
  lastHeartbeat = now;
  for (const [id, at] of signsOfLife) {
    signsOfLife.set(id, at + sleptMs);
    if (now - at - sleptMs >= STUCK_AFTER_MS) updateMediaPackageItem(id, { isSilent: true });
  }
}

function beginWatch(id: string): void {
  if (signsOfLife.size === 0) {
    lastHeartbeat = Date.now();
    heartbeat = setInterval(watchRuns, HEARTBEAT_MS);
  }
  signsOfLife.set(id, Date.now());
}

function endWatch(id: string): void {
  signsOfLife.delete(id);
  if (signsOfLife.size > 0) return;
  clearInterval(heartbeat);
  page.__mpProcessingActive = undefined;
}

/** Refuses a film that no channel takes before it gets one, and not hours later. Returns whether it did. */
export async function refuseUnusable({ id, name }: MediaPackageItem, file: File): Promise<boolean> {
  const error: unknown = await checkFile(file).catch((reason: unknown) => reason);
  if (!isFileRefusal(error)) return false;
  showRefusal(name, error);
  updateMediaPackageItem(id, { status: "error", error: refusalText(error) });
  return true;
}

function showRefusal(name: string, error: unknown): void {
  if (isFileRefusal(error))
    toast.error(`Can't upload ${name}`, refusalText(error), { group: "mediapackage-codec-reject" });
}

let isFollowing = false;

/** Buffers each queued item once it is its turn, from the first call on. */
export function processQueue(): void {
  if (isFollowing) return;
  isFollowing = true;
  sharedStore.sub(isSendingAtom, () => {
    if (!sharedStore.get(isSendingAtom)) return;
    updateMediaPackageQueue((items) => items.map((item) => ({ ...item, pressedAt: undefined })));
  });
  followAtom(currentChannelAtom, (id) => {
    const item = findMediaPackageItem(id ?? "");
    if (item?.status !== "queued" || !item.file || !item.channelId) return;
    void ingestMediaPackageItem({ ...item, file: item.file, channelId: item.channelId });
  });
}

async function untilTurn(id: string, signal: AbortSignal): Promise<void> {
  while (sharedStore.get(currentChannelAtom) !== id) {
    touchMpProcessing(id);
    await delay(TURN_CHECK_MS, signal);
  }
}

async function ingestMediaPackageItem(item: ClaimedItem): Promise<void> {
  const { id, file, channelId } = item;
  const { signal } = item.abortController ?? new AbortController();
  const isDrm = isDrmMediaPackageAsset(channelId);
  const extra = { fileSizeBytes: file.size, fileType: file.type, isLarge: file.size > LARGE_FILE_BYTES };
  const updateItem = (patch: Partial<MediaPackageItem>) => updateMediaPackageItem(id, patch);
  const onDegraded = ({ reason, detail, error }: Degradation) => {
    console.warn(`[MediaPackage] degraded: ${reason} — ${detail}`);
    const tags = { pipeline: "mediapackage", degradation: reason };
    captureException(error ?? new Error(detail), { level: "warning", tags, extra: { ...extra, detail } });
  };

  const sink = new ChannelSink({
    channelId,
    signal,
    updateItem,
    onDegraded,
    untilTurn: () => untilTurn(id, signal),
    onActivity: () => touchMpProcessing(id),
  });
  beginWatch(id);
  updateItem({ status: "ingesting" });
  resetMediaPackageProgress(id);
  try {
    const { durationSec, sourceMedia } = await probeMp4SourceMedia(file);
    const duration = durationSec || (await readElementDuration(file, METADATA_TIMEOUT_MS));
    updateItem({ duration });
    const { firstSegmentEpochMs, mode } = await processFile(
      file,
      sink,
      { ...itemCallbacks(item, duration), onDegraded },
      {
        // Another one would hold back the first segment.
        thumbnailMode: item.thumbnailUrl ? "off" : "poster",
        nowMs: serverNow,
        abortSignal: signal,
        originSegmentSeconds: item.originSegmentSeconds,
        padTail: !isDrm,
        encryptedEgress: isDrm,
      },
    );
    await sink.markReady(firstSegmentEpochMs, channelCompleteAnalytics(item, sourceMedia, mode));
    updateItem({ status: "ready" });
    const {
      thumbCount: expectedCount = item.thumbnailUrl ? 1 : undefined,
      hlsDuration: metadataDuration = duration,
    } = findMediaPackageItem(id) ?? {};
    mediaPackageApi
      .snapshotThumbnails(channelId, { fileId: id, expectedCount, metadataDuration })
      .catch(() => {});
  } catch (error) {
    const isCodecRefused = error instanceof UnsupportedCodecError;
    if (!signal.aborted) {
      console.error(`[MediaPackage] pipeline failed for "${id}":`, error);
      const tags = { pipeline: "mediapackage", codec: isCodecRefused ? error.codecFourCC : undefined };
      captureException(error, { level: "error", tags, extra: { ...extra, channelId } });
      showRefusal(item.name, error);
    }
    const isChanged = error instanceof FileChangedError;
    // FFmpeg would give another reason.
    const isUnreadable = !(await isReadable(file));
    updateItem({ status: "error", error: refusalText(error), isChanged, isUnreadable });
    // The room plays on what was pushed. The presenter gives the channel back by removing the file.
    if (!isSourceInUse(isFileWithKey(channelId))) await releaseItemChannel(id);
  } finally {
    sink.close();
    endWatch(id);
  }
}

export const channelCompleteAnalytics = (
  { id, fileId = id }: MediaPackageItem,
  sourceMedia: SourceMediaDescriptor | null,
  mode: "remux" | "transcode",
): ChannelAnalytics => ({
  ...sourceMedia,
  sourceAssetId: fileId,
  videoTranscoded: mode === "transcode",
});

function itemCallbacks({ id, channelId }: ClaimedItem, metadataDuration: number): PipelineCallbacks {
  let isSnapshotRunning = false;
  const requestSnapshot = async () => {
    isSnapshotRunning = true;
    await mediaPackageApi.snapshotThumbnails(channelId, { fileId: id, metadataDuration }).catch(() => {});
    isSnapshotRunning = false;
  };
  return {
    onLog(line) {
      touchMpProcessing(id);
      console.info(`[MediaPackage] ${line}`);
    },
    onWarning: ({ message }) => updateMediaPackageItem(id, { warning: message }),
    onH265Copy: () => noteViewerLoss(id, { isH265: true }),
    onThumbnails(images) {
      if (!images[0]) return;
      const thumbnailUrl = findMediaPackageItem(id)?.thumbnailUrl || URL.createObjectURL(images[0].blob);
      updateMediaPackageItem(id, { thumbCount: images.length, thumbnailUrl });
    },
    onProgress(progress) {
      touchMpProcessing(id);
      updateMediaPackageItem(id, { progress: nextProgress(findMediaPackageItem(id)?.progress, progress) });
      if (countsSegments(progress) && progress.done > 0 && !isSnapshotRunning) void requestSnapshot();
    },
  };
}

const countsSegments = ({ stage }: PipelineProgress) => stage === "Ingesting" || stage === "Remuxing";

function nextProgress(former = NO_PROGRESS, report: PipelineProgress): ChannelProgress {
  const { stage, done, total } = report;
  if (countsSegments(report))
    return {
      ...former,
      pipelinePhase: stage === "Ingesting" ? "buffering" : "idle",
      pushed: { done, total },
    };
  if (stage !== "Transcoding" && stage !== "Transmuxing" && stage !== "Preparing audio") return former;
  const phase = former.pipelinePhase === "idle" ? "converting" : former.pipelinePhase;
  return { ...former, pipelinePhase: phase, convertProgress: { kind: CONVERSION_KINDS[stage], done, total } };
}
