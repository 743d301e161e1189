import { MixpanelEvent } from "../../../analytics/events";
import { fileExtensionOf } from "../../../analytics/fileExtension";
import { mixpanelService } from "../../../analytics/service";
import type { DamItem } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { isUnauthorizedError } from "../../../api/errors";
import { syncMediaPackageChannels } from "../../../ingest/channel/queue/mediaPackageQueue";
import { adjustMediaPackageChannelCount } from "../../../ingest/channel/queue/mediaPackageState";
import { uploadQueue } from "../../../ingest/upload/queue/uploadQueue";
import { retryPress } from "../../../lib/retry";
import { drmActiveAtom } from "../../../policy/securityState";
import type { DamPrepareRequest } from "../../../realtime/events/files";
import { getSocket } from "../../../realtime/socket";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import type { StorageProvider } from "../../../stores/vocabulary";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";
import { dropWatermarkOfSource } from "../../../streaming/setWatermark";
import { isFileWithKey } from "../../../streaming/sources";
import { damSessionActions } from "../../../streaming/store/damSessions";
import { streaming } from "../../../streaming/streaming";
import { toast } from "../../../ui/toast";
import { trackDamBrowseEvent } from "../browser/damBrowseEvents";
import {
  hidePreparedFile,
  type PreparedCopy,
  preparationModeAtom,
  presentedIdOf,
  refreshPreparedFiles,
} from "./preparedFiles";

export const findPreparation = (assetId: string): UploadQueueItem | undefined =>
  sharedStore.get(uploadQueueAtom).find(({ providerAssetId }) => providerAssetId === assetId);

export const isUnderWay = ({ status }: UploadQueueItem) => status === "uploading" || status === "processing";

/** Where the service can fetch the file; null when the provider gives no URL. Shows a failure. */
async function resolveDownloadUrl(
  damType: StorageProvider,
  assetId: string,
  accountId: string | null,
): Promise<string | null> {
  const isBox = damType === "box";
  const label = CLOUD_PROVIDERS[damType].label;
  try {
    const { url } = await retryPress(() =>
      isBox ? damApi.getBoxDownloadUrl(assetId) : damApi.getAssetUrl(damType, assetId, accountId),
    );
    if (!url) console.error("[DAMBrowser] Cannot prepare file: missing URL");
    return url || null;
  } catch (error) {
    console.error(`[DAMBrowser] Failed to resolve ${label} download URL:`, error);
    // The panel then offers to connect again. Another try would end like this one.
    if (isUnauthorizedError(error)) damSessionActions.setAuthFailed(damType, true);
    toast.error(isBox ? "Failed to start Box file preparation" : `Failed to get file URL from ${label}`, {
      group: "dam-load-error",
    });
    return null;
  }
}

/** Has the service turn a cloud file into what viewers play. The outcome arrives on the event channel. */
export async function prepareCloudFile(
  damType: StorageProvider,
  file: DamItem,
  accountId: string | null,
): Promise<void> {
  const { id: assetId, name: fileName, thumbnailUrl, createdAt } = file;
  if (!getSocket()) return console.error("[DAMBrowser] Cannot prepare file: missing socket");
  const running = findPreparation(assetId);
  if (running && isUnderWay(running)) {
    toast.info("This file is already being prepared.", { group: "dam-already-preparing" });
    return;
  }
  // Taken now: what the presenter changes meanwhile counts for the next file.
  const pipeline = sharedStore.get(preparationModeAtom);
  const useMediaPackage = pipeline === "mediapackage";
  const useDrm = sharedStore.get(drmActiveAtom);
  const facts = {
    fileId: assetId,
    fileName,
    sourceContainer: fileExtensionOf(fileName),
    fileSizeBytes: file.fileSize,
    durationSec: file.duration,
    ...{ pipeline, useMediaPackage, useDrm },
  };
  trackDamBrowseEvent(damType, "PrepareFileStart", facts);
  const id = uploadQueue.addToQueue({
    ...{ source: damType, fileName, providerAssetId: assetId, status: "uploading", useMediaPackage, useDrm },
    thumbnailUrl: thumbnailUrl ?? undefined,
    duration: file.duration ?? undefined,
    fileSize: file.fileSize ?? undefined,
  });
  if (useMediaPackage) adjustMediaPackageChannelCount(1);

  const originalUrl = await resolveDownloadUrl(damType, assetId, accountId);
  // Cancelled while the URL was awaited.
  if (!uploadQueue.getItemById(id)) return;
  const socket = getSocket();
  if (!originalUrl || !socket) return dropPreparation(assetId);
  const request: DamPrepareRequest = {
    ...{ damType, assetId, originalUrl, fileName, thumbnailUrl, createdAt, useMediaPackage, useDrm },
    organizationId: sharedStore.get(currentOrganizationIdAtom) ?? undefined,
  };
  socket.emit("dam-file-prepare", request);
  mixpanelService.track(MixpanelEvent.DesktopFileUploadPrepareFileStart, facts);
}

/** Takes a preparation off the queue, and gives its channel's place back. */
export function dropPreparation(assetId: string): void {
  const item = findPreparation(assetId);
  if (!item) return;
  uploadQueue.removeFromQueue(item.id);
  if (item.useMediaPackage) adjustMediaPackageChannelCount(-1);
}

/** Files of which this page is removing a prepared copy. */
const losingCopy = new Set<string>();

/** "dam-file-removed" names no mode: the removal of a prepared copy must not end a preparation for the other mode. */
export function dropRemovedPreparation(assetId: string): void {
  if (!losingCopy.delete(assetId)) dropPreparation(assetId);
}

export async function cancelPreparation(damType: StorageProvider, assetId: string): Promise<void> {
  try {
    await damApi.deleteDamCache(damType, assetId);
    dropPreparation(assetId);
  } catch (error) {
    console.error("[DAMBrowser] Failed to cancel file preparation:", error);
    toast.error("Failed to cancel", { group: "dam-load-error" });
  }
}

/** Removes the prepared copy; the provider keeps its file. Ends its presentation first. */
export async function removePreparedFile(copy: PreparedCopy): Promise<void> {
  const { damType, assetId } = copy;
  const isChannel = Boolean(copy.mediaPackageChannelId);
  const isWithdrawn = await streaming.withdraw(isFileWithKey(presentedIdOf(copy)));
  if (isWithdrawn) dropWatermarkOfSource();
  const restore = hidePreparedFile(copy);
  losingCopy.add(assetId);
  try {
    await damApi.deleteDamCache(damType, assetId, isChannel ? "mediapackage" : "s3");
    const preparation = findPreparation(assetId);
    if (preparation && Boolean(preparation.useMediaPackage) === isChannel)
      uploadQueue.removeFromQueue(preparation.id);
    if (isChannel) adjustMediaPackageChannelCount(-1);
  } catch (error) {
    console.error("[ReadyToPresent] Failed to remove file:", error);
    toast.error("Failed to remove file");
    losingCopy.delete(assetId);
    restore();
    if (isChannel) void syncMediaPackageChannels({ force: true });
  }
  await refreshPreparedFiles(damType);
}
