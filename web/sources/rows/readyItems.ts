import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import type { PreparedDamFile } from "../../api/damApi";
import { folderOf, isSameStorageKey } from "../../lib/fileNames";
import { formatBytes, formatDurationOrEmpty } from "../../lib/formatters";
import type { BrowserFile } from "../../stores/browserFileList";
import {
  ingestProgressPercent,
  isPlayableWhileIngesting,
  NO_PROGRESS,
} from "../../stores/mediaPackageProgress";
import {
  channelUpload,
  type FileUploadEntry,
  type MediaPackageItem,
  type MediaPackageStatus,
  type UploadQueueItem,
  type UploadStatus,
} from "../../stores/uploadQueueState";
import { uploadTexts } from "../../stores/uploadRules";
import { DamType } from "../../stores/vocabulary";
import { cutText } from "./cuts";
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

export interface MediaPackageRowContext {
  /** The item whose film goes into its channel now. */
  currentId: string | null;
  /** This page sends live video over the same connection. */
  isSending: boolean;
  /** Into which enough was pushed, but which aren't served yet. */
  unservedChannels?: readonly string[];
}

/** A buffered screenshare's recording has no row of its own. */
export const readySourceOf = (damType: DamType): ReadySource =>
  damType === DamType.MEDIAMTX ? "local" : damType;

/** A file that is uploaded, or that the service fetches from a cloud provider and prepares. */
export function uploadToReadyItem(item: UploadQueueItem): ReadyItem {
  const isPlayable = item.status === "processing";
  const isConverting = item.convertMode === "transcode" && !isPlayable;
  const status = STATUS_OF_UPLOAD[item.status];
  return {
    id: item.id,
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
    // The last phase stays known, and a stored film has none.
    drmWarming: status !== "ready" && item.phase === "drm-warming",
    source: readySourceOf(item.source),
    selectable: isPlayable || status === "ready",
    addedAt: item.preparedAt ?? item.addedAt,
    isDrm: item.useDrm,
    drmProtected: item.source === DamType.LOCAL ? item.useDrm : undefined,
    error: (status === "failed" && item.error) || undefined,
    warning: item.warning,
  };
}

const STATUS_OF_UPLOAD: Record<UploadStatus, ReadyStatus> = {
  queued: "queued",
  uploading: "buffering",
  processing: "buffering",
  completed: "ready",
  failed: "failed",
};

/** A local file that is stored whole. */
export function preparedFileToReadyItem(entry: FileUploadEntry): ReadyItem {
  return {
    id: entry.s3Key ?? entry.id,
    name: entry.name,
    thumbnailUrl: entry.thumbnailUrl,
    vttUrl: entry.vttUrl,
    duration: entry.duration,
    ...readyItemLabels(entry),
    status: "ready",
    source: readySourceOf(entry.source),
    selectable: true,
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
  { currentId, isSending, unservedChannels = [] }: MediaPackageRowContext,
): ReadyItem {
  const { id, channelId, status, useDrm, progress = NO_PROGRESS } = item;
  const { pipelinePhase, convertProgress } = progress;
  const isIngesting = status === "ingesting";
  const hasEnoughSegments =
    isIngesting && isPlayableWhileIngesting(progress.pushed) && !unservedChannels.includes(channelId ?? "");
  const stepPhase = isIngesting && !hasEnoughSegments && pipelinePhase !== "idle" ? pipelinePhase : undefined;
  const bufferingPercent = ingestProgressPercent(progress.pushed);
  const isStarting = isIngesting && !stepPhase && bufferingPercent === 0 && convertProgress.total === 0;
  const rowStatus = isStarting ? "starting" : STATUS_OF_CHANNEL[status];
  const isWaiting = id !== currentId && !item.isSilent && (isIngesting || status === "queued");
  const upload = { ...channelUpload(item), status: hasEnoughSegments ? "processing" : "queued" } as const;
  return {
    id: channelId ?? id,
    name: item.name,
    thumbnailUrl: item.thumbnailUrl,
    durationLabel: readyItemLabels(item).durationLabel,
    status: rowStatus,
    drmWarming: item.drmWarming,
    bufferingPercent: rowStatus === "buffering" ? bufferingPercent : undefined,
    source: "mediapackage",
    // A press lets one that waits go on.
    selectable:
      item.directPlaybackUrl !== undefined && (status === "ready" || hasEnoughSegments || isWaiting),
    hasEnoughSegments,
    facts: isWaiting
      ? uploadTexts(upload, { isSending, isCurrent: false, isDesktop: false, outage: null })
      : undefined,
    ...(stepPhase && { stepPhase }),
    ...(stepPhase === "converting" && {
      convertPercent:
        convertProgress.total > 0
          ? Math.min(100, Math.round((convertProgress.done / convertProgress.total) * 100))
          : 0,
      convertStageLabel: convertProgress.kind,
    }),
    isDrm: channelId ? isDrmMediaPackageAsset(channelId) : useDrm,
    error: status === "error" ? item.error : undefined,
    warning: item.warning,
    missingEndSec: item.missingEndSec,
    addedAt: item.addedAt,
    modifiedAt: item.modifiedAt,
    folder: folderOf(item.path),
    newerExport: status === "ready" && item.isUnreadable ? "likely" : undefined,
    // After a reload, the page can't tell whether its file was exported again.
    cut: status === "ready" && !item.file ? cutText({ modifiedAt: item.modifiedAt }) : undefined,
    sourceDamType: DamType.LOCAL,
    sourceAssetId: item.fileId,
  };
}

/** A prepared cloud file; for one in a channel, the row's id is the channel's. */
export function preparedAssetToReadyItem(file: PreparedDamFile): ReadyItem {
  const { assetId, name, mediaPackageChannelId, createdAt, expiresAt, isCustomerBucket, drmConfig } = file;
  return {
    id: mediaPackageChannelId || assetId,
    name,
    thumbnailUrl: file.thumbnailUrl ?? undefined,
    duration: file.duration ?? undefined,
    ...readyItemLabels(file),
    status: "ready",
    source: readySourceOf(file.damType),
    selectable: true,
    ...{ assetId, mediaPackageChannelId, createdAt, expiresAt, isCustomerBucket },
    playbackMode: file.playbackMode || undefined,
    addedAt: expiresAt,
    isDrm: Boolean(drmConfig),
    drmProtected: mediaPackageChannelId ? undefined : file.drmProtected,
  };
}

export function browserFileToReadyItem({ file, ...facts }: BrowserFile): ReadyItem {
  return {
    ...facts,
    modifiedAt: file.lastModified,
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

export const isReadyItemId = (item: ReadyItem, id: string | null | undefined): boolean =>
  isSameStorageKey(item.id, id);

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
