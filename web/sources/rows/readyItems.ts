import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import type { PreparedDamFile } from "../../api/damApi";
import { assetIdOf } from "../../ingest/upload/queue/uploadQueue";
import { streamNameFromFile } from "../../lib/fileNames";
import { formatBytes, formatDurationOrEmpty } from "../../lib/formatters";
import type { BrowserFile } from "../../stores/browserFileList";
import type { Progress } from "../../stores/mediaPackageProgress";
import {
  type FileUploadEntry,
  LOCAL_FILE_TTL_MS,
  type MediaPackageItem,
  type MediaPackageStatus,
  type UploadQueueItem,
  type UploadStatus,
} from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import type { DamReference, ReadyItem, ReadySource, ReadyStatus } from "./readyItem";

export function readyItemLabels({
  duration,
  fileSize,
}: {
  duration?: number | null;
  fileSize?: number | null;
}) {
  return {
    durationLabel: duration ? formatDurationOrEmpty(duration) : undefined,
    sizeLabel: fileSize ? formatBytes(fileSize) : undefined,
  };
}

/** How far the one file has come that is being ingested. */
export interface MediaPackageRowContext {
  /** 0 to 100 */
  bufferingPercent: number;
  pipelinePhase: "idle" | "converting" | "buffering";
  convertProgress: Progress;
  convertStageLabel: string;
  hasEnoughSegments: boolean;
  /** The line belongs to the live picture. */
  isHeldBack?: boolean;
}

/** A buffered screenshare's recording has no row of its own. */
export const readySourceOf = (damType: DamType): ReadySource =>
  damType === DamType.MEDIAMTX ? "local" : damType;

/** A cloud file that the service prepares. */
export function preparationToReadyItem(item: UploadQueueItem): ReadyItem {
  const isPlayable = item.status === "processing";
  const isConverting = item.convertMode === "transcode" && !isPlayable;
  const status = STATUS_OF_PREPARATION[item.status];
  return {
    id: assetIdOf(item),
    name: item.fileName,
    thumbnailUrl: item.thumbnailUrl,
    ...readyItemLabels(item),
    status,
    ...(status === "buffering" && {
      bufferingPercent: item.progress,
      hasEnoughSegments: isPlayable,
      stepPhase: isConverting ? "converting" : "buffering",
      convertPercent: isConverting ? item.progress : undefined,
    }),
    drmWarming: item.phase === "drm-warming",
    source: readySourceOf(item.source),
    selectable: isPlayable || status === "ready",
    addedAt: item.preparedAt ?? item.addedAt,
    isDrm: item.useDrm,
    error: (status === "failed" && item.error) || undefined,
    warning: item.warning,
  };
}

const STATUS_OF_PREPARATION: Record<UploadStatus, ReadyStatus> = {
  queued: "queued",
  uploading: "buffering",
  processing: "buffering",
  completed: "ready",
  failed: "failed",
};

export function preparedFileToReadyItem(entry: FileUploadEntry): ReadyItem {
  return {
    id: entry.s3Key ?? entry.id,
    name: entry.name,
    thumbnailUrl: entry.thumbnailUrl,
    ...readyItemLabels(entry),
    status: "ready",
    source: readySourceOf(entry.source),
    selectable: true,
    expiresAt: entry.preparedAt && entry.preparedAt + LOCAL_FILE_TTL_MS,
    isDrm: entry.useDrm,
    drmProtected: entry.drmProtected ?? entry.useDrm,
  };
}

const STATUS_OF_CHANNEL: Record<MediaPackageStatus, ReadyStatus> = {
  claiming: "claiming",
  queued: "queued",
  ingesting: "buffering",
  ready: "ready",
  error: "failed",
  removing: "removing",
};

export function mediaPackageToReadyItem(
  item: MediaPackageItem,
  { pipelinePhase, convertProgress, ...context }: MediaPackageRowContext,
): ReadyItem {
  const { id, channelId, status, useDrm } = item;
  const { done, total } = convertProgress;
  const isIngesting = status === "ingesting";
  const hasEnoughSegments = isIngesting && context.hasEnoughSegments;
  const stepPhase = isIngesting && !hasEnoughSegments && pipelinePhase !== "idle" ? pipelinePhase : undefined;
  const isStarting = isIngesting && !stepPhase && context.bufferingPercent === 0 && total === 0;
  const rowStatus = isStarting ? "starting" : STATUS_OF_CHANNEL[status];
  const isWaiting = context.isHeldBack === true && (isIngesting || status === "queued");
  return {
    id: channelId ?? id,
    name: item.name,
    thumbnailUrl: item.thumbnailUrl,
    durationLabel: readyItemLabels(item).durationLabel,
    status: rowStatus,
    drmWarming: item.drmWarming,
    bufferingPercent: rowStatus === "buffering" ? context.bufferingPercent : undefined,
    source: "mediapackage",
    // A press lets one that waits go on.
    selectable:
      item.directPlaybackUrl !== undefined && (status === "ready" || hasEnoughSegments || isWaiting),
    hasEnoughSegments,
    ...(isWaiting && { facts: [...(hasEnoughSegments ? ["Ready"] : []), "Waits while you are live"] }),
    ...(stepPhase && { stepPhase }),
    ...(stepPhase === "converting" && {
      convertPercent: total > 0 ? Math.min(100, Math.round((done / total) * 100)) : 0,
      convertStageLabel: context.convertStageLabel,
    }),
    isDrm: channelId ? isDrmMediaPackageAsset(channelId) : useDrm,
    error: status === "error" ? item.error : undefined,
    warning: item.warning,
    missingEndSec: item.missingEndSec,
    sourceDamType: DamType.LOCAL,
    sourceAssetId: item.fileId,
  };
}

/** A prepared cloud file; for one in a channel, the row's id is the channel's. */
export function preparedAssetToReadyItem(file: PreparedDamFile): ReadyItem {
  const { assetId, name, mediaPackageChannelId, expiresAt, isCustomerBucket, drmConfig } = file;
  return {
    id: mediaPackageChannelId || assetId,
    name,
    thumbnailUrl: file.thumbnailUrl ?? undefined,
    duration: file.duration ?? undefined,
    ...readyItemLabels(file),
    status: "ready",
    source: readySourceOf(file.damType),
    selectable: true,
    ...{ assetId, mediaPackageChannelId, expiresAt, isCustomerBucket },
    playbackMode: file.playbackMode || undefined,
    addedAt: expiresAt,
    isDrm: Boolean(drmConfig),
    drmProtected: mediaPackageChannelId ? undefined : file.drmProtected,
  };
}

export function browserFileToReadyItem({ file, ...facts }: BrowserFile): ReadyItem {
  return {
    ...facts,
    ...readyItemLabels({ fileSize: file.size }),
    status: "ready",
    source: "webrtc",
    selectable: true,
  };
}

/** What a presenter would have to do again to get a protected copy; nothing for rows that have no stored copy. */
export function readyItemAction({
  source,
  mediaPackageChannelId,
}: ReadyItem): "upload" | "prepare" | undefined {
  if (source === "local") return "upload";
  return source === "mediapackage" || source === "webrtc" || mediaPackageChannelId ? undefined : "prepare";
}

/** The service may name a stored file with its folder and extension. */
export const isReadyItemId = (item: ReadyItem, id: string | null | undefined): boolean =>
  Boolean(id) && streamNameFromFile(item.id) === streamNameFromFile(id ?? "");

export function readyItemDamRef({
  id,
  source,
  assetId,
  mediaPackageChannelId,
}: ReadyItem): DamReference | undefined {
  if (source === "webrtc" || source === "screenshare" || source === "miris") return undefined;
  if (source === "local" || source === "mediapackage") return { damType: source, assetId: id };
  if (mediaPackageChannelId) return { damType: DamType.MEDIAPACKAGE, assetId: mediaPackageChannelId };
  return { damType: source, assetId: assetId ?? id };
}
