import { isDrmMediaPackageAsset } from "../../../analytics/drmAssets";
import { mediaPackageApi } from "../../../api/mediaPackageApi";
import { delay } from "../../../lib/delay";
import { errorMessage } from "../../../lib/errorMessage";
import { UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";
import { probeMp4SourceMedia } from "../../../media/container/describeSourceMedia";
import { isSourceAnalysisError } from "../../../media/container/sourceAnalysisError";
import { captureException } from "../../../platform/crashReports";
import { serverNow } from "../../../playback/sync/serverClock";
import {
  mediaPackageConversionKindAtom,
  mediaPackageConversionProgressAtom,
  mediaPackageIngestPhaseAtom,
  mediaPackageIngestProgressAtom,
  mediaPackageLargeFileProgressAtom,
  resetMediaPackageProgress,
} from "../../../stores/mediaPackageProgress";
import { sharedStore } from "../../../stores/sharedStore";
import {
  areChannelsHeldBackAtom,
  isSendingAtom,
  type MediaPackageItem,
} from "../../../stores/uploadQueueState";
import { noteViewerLoss } from "../../../stores/viewerLosses";
import { isFileWithKey, isSourceInUse } from "../../../streaming/sources";
import { toast } from "../../../ui/toast";
import type { Degradation, PipelineCallbacks, PipelineProgress } from "../pipeline/PipelineRun";
import { processFile } from "../pipeline/processFile";
import { readElementDuration } from "../pipeline/readElementDuration";
import { ChannelSink } from "./ChannelSink";
import {
  findMediaPackageItem,
  getMediaPackageQueue,
  releaseItemChannel,
  updateMediaPackageItem,
  updateMediaPackageQueue,
} from "./mediaPackageState";

const LARGE_FILE_BYTES = 1024 ** 3;
const RUNNER_STUCK_AFTER_MS = 60_000;
const HEARTBEAT_MS = 5000;
const METADATA_TIMEOUT_MS = 1500;
const TURN_CHECK_MS = 1000;

const CONVERSION_KINDS = {
  Transcoding: "transcoding",
  Transmuxing: "transmuxing",
  "Preparing audio": "preparing-audio",
} as const;

type ClaimedItem = MediaPackageItem & { file: File; channelId: string };

/** The runner's last sign of life. */
const page = globalThis as { __mpProcessingActive?: number };

function touchMpProcessing(): void {
  // A late sign from a run that has ended must not block the next runner.
  if (page.__mpProcessingActive !== undefined) page.__mpProcessingActive = Date.now();
}

const isMpProcessingActive = () =>
  Date.now() - (page.__mpProcessingActive ?? -Infinity) < RUNNER_STUCK_AFTER_MS;

let lastHeartbeat = 0;

/** A runner that slept together with its laptop isn't stuck: only time with heartbeats counts as silence. */
function discountSleep(): void {
  const now = Date.now();
  const missedMs = now - lastHeartbeat - HEARTBEAT_MS;
  if (missedMs > 0 && page.__mpProcessingActive !== undefined) page.__mpProcessingActive += missedMs;
  lastHeartbeat = now;
}

/** Buffers the queued items one after the other, unless a runner is already at it. Never rejects. */
export async function processQueue(): Promise<void> {
  discountSleep();
  if (isMpProcessingActive()) return;
  const heartbeat = setInterval(discountSleep, HEARTBEAT_MS);
  const unsubscribe = sharedStore.sub(isSendingAtom, () => {
    if (!sharedStore.get(isSendingAtom)) return;
    updateMediaPackageQueue((items) => items.map((item) => ({ ...item, pressedAt: undefined })));
  });
  try {
    for (;;) {
      const item = getMediaPackageQueue().find(({ status }) => status === "queued");
      if (!item?.file || !item.channelId) return;
      page.__mpProcessingActive = Date.now();
      await ingestMediaPackageItem({ ...item, file: item.file, channelId: item.channelId });
    }
  } finally {
    clearInterval(heartbeat);
    unsubscribe();
    page.__mpProcessingActive = undefined;
  }
}

async function untilTurn(signal: AbortSignal): Promise<void> {
  while (sharedStore.get(areChannelsHeldBackAtom)) {
    touchMpProcessing();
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
    untilTurn: () => untilTurn(signal),
    onActivity: touchMpProcessing,
  });
  updateItem({ status: "ingesting" });
  try {
    const { durationSec, sourceMedia } = await probeMp4SourceMedia(file);
    const duration = durationSec || (await readElementDuration(file, METADATA_TIMEOUT_MS));
    updateItem({ duration });
    resetMediaPackageProgress();
    const { firstSegmentEpochMs, mode } = await processFile(
      file,
      sink,
      { ...itemCallbacks(item, duration), onDegraded },
      {
        thumbnailMode: "poster",
        nowMs: serverNow,
        abortSignal: signal,
        originSegmentSeconds: item.originSegmentSeconds,
        padTail: !isDrm,
        encryptedEgress: isDrm,
      },
    );
    const analytics = {
      ...sourceMedia,
      sourceAssetId: item.fileId ?? id,
      videoTranscoded: mode === "transcode",
    };
    await sink.complete(firstSegmentEpochMs, analytics);
    updateItem({ status: "ready" });
    const { thumbCount: expectedCount, hlsDuration: metadataDuration = duration } =
      findMediaPackageItem(id) ?? {};
    mediaPackageApi
      .snapshotThumbnails(channelId, { fileId: id, expectedCount, metadataDuration })
      .catch(() => {});
  } catch (error) {
    const isCodecRefused = error instanceof UnsupportedCodecError;
    if (!signal.aborted) {
      console.error(`[MediaPackage] pipeline failed for "${item.name}":`, error);
      const tags = { pipeline: "mediapackage", codec: isCodecRefused ? error.codecFourCC : undefined };
      captureException(error, { level: "error", tags, extra: { ...extra, channelId } });
      if (isCodecRefused || isSourceAnalysisError(error))
        toast.error(`Can't upload ${item.name}`, error.message, { group: "mediapackage-codec-reject" });
    }
    updateItem({ status: "error", error: errorMessage(error) });
    // The room plays on what was pushed. The presenter gives the channel back by removing the file.
    if (!isSourceInUse(isFileWithKey(channelId))) await releaseItemChannel(id);
  } finally {
    sink.close();
    resetMediaPackageProgress();
  }
}

function itemCallbacks({ id, file, channelId }: ClaimedItem, metadataDuration: number): PipelineCallbacks {
  let isSnapshotRunning = false;
  const requestSnapshot = async () => {
    isSnapshotRunning = true;
    await mediaPackageApi.snapshotThumbnails(channelId, { fileId: id, metadataDuration }).catch(() => {});
    isSnapshotRunning = false;
  };
  return {
    onLog(line) {
      touchMpProcessing();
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
      touchMpProcessing();
      showProgress(progress, file.size > LARGE_FILE_BYTES);
      if (countsSegments(progress) && progress.done > 0 && !isSnapshotRunning) void requestSnapshot();
    },
  };
}

const countsSegments = ({ stage }: PipelineProgress) => stage === "Ingesting" || stage === "Remuxing";

function showProgress(progress: PipelineProgress, isLarge: boolean): void {
  const { stage, done, total } = progress;
  if (stage === "Transcoding" || stage === "Transmuxing" || stage === "Preparing audio") {
    sharedStore.set(mediaPackageIngestPhaseAtom, (phase) => (phase === "idle" ? "converting" : phase));
    sharedStore.set(mediaPackageConversionKindAtom, CONVERSION_KINDS[stage]);
    sharedStore.set(mediaPackageConversionProgressAtom, { done, total });
  }
  if (!countsSegments(progress)) return;
  sharedStore.set(mediaPackageIngestPhaseAtom, stage === "Ingesting" ? "buffering" : "idle");
  sharedStore.set(
    isLarge ? mediaPackageLargeFileProgressAtom : mediaPackageIngestProgressAtom,
    ({ startMs }) => ({
      done,
      total,
      startMs: startMs || Date.now(),
    }),
  );
}
