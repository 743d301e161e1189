import { MixpanelEvent } from "../../../analytics/events";
import { fileExtensionOf } from "../../../analytics/fileExtension";
import { mixpanelService } from "../../../analytics/service";
import type { DamBrowseItem, PreparedFilesMode } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { isUnauthorizedError } from "../../../api/errors";
import { syncMediaPackageChannels } from "../../../ingest/channel/queue/mediaPackageQueue";
import { adjustMediaPackageChannelCount } from "../../../ingest/channel/queue/mediaPackageState";
import { uploadQueue } from "../../../ingest/upload/queue/uploadQueue";
import { retryPress } from "../../../lib/retry";
import type { DeliveryChange } from "../../../policy/changeDelivery";
import { drmActiveAtom } from "../../../policy/securityState";
import type { DamPrepareRequest } from "../../../realtime/events/files";
import { getSocket } from "../../../realtime/socket";
import { CLOUD_PROVIDERS, isStorageProvider } from "../../../stores/cloudProviders";
import { isFileOnAirAtom, presentedSourceAtom } from "../../../stores/presentation";
import { providerIdOf } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import type { StorageProvider } from "../../../stores/vocabulary";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";
import { dropWatermarkOfSource } from "../../../streaming/setWatermark";
import { isFileWithKey, isSourceInUse } from "../../../streaming/sources";
import { damSessionActions } from "../../../streaming/store/damSessions";
import { streaming } from "../../../streaming/streaming";
import { DialogKind, dialogs } from "../../../ui/dialogs";
import { toast } from "../../../ui/toast";
import { withDamTokenRefresh } from "../../notes/withDamTokenRefresh";
import { trackDamBrowseEvent } from "../browser/damBrowseEvents";
import {
  fetchPreparedFiles,
  hidePreparedFile,
  isCloudFileOnAir,
  type PreparedCopy,
  preparationModeAtom,
  presentedIdOf,
  refreshPreparedFiles,
} from "./preparedFiles";

export const findPreparation = (assetId: string): UploadQueueItem | undefined =>
  sharedStore.get(uploadQueueAtom).find(({ id }) => id === assetId);

export const isUnderWay = ({ status }: UploadQueueItem) => status === "uploading" || status === "processing";

function isAlreadyPreparing(assetId: string): boolean {
  const item = findPreparation(assetId);
  return item !== undefined && isUnderWay(item);
}

/** Where the service can fetch the file; null when the provider gives no URL. */
async function resolveDownloadUrl(
  damType: StorageProvider,
  assetId: string,
  accountId: string | null,
): Promise<string | null> {
  const request = () =>
    damType === "box" ? damApi.getBoxDownloadUrl(assetId) : damApi.getAssetUrl(damType, assetId, accountId);
  try {
    const { url } = await retryPress(() => withDamTokenRefresh(damType, request));
    if (!url) console.error("[DAMBrowser] Cannot prepare file: missing URL");
    return url || null;
  } catch (error) {
    console.error(`[DAMBrowser] Failed to resolve ${CLOUD_PROVIDERS[damType].label} download URL:`, error);
    // The panel then offers to connect again. Another try would end like this one.
    if (isUnauthorizedError(error)) damSessionActions.setAuthFailed(damType, true);
    return null;
  }
}

/** Where a provider keeps a file. */
export interface ProviderPlace {
  accountId: string | null;
  folderId?: string;
}

/** Prepares a cloud file, after a question if that takes away a copy that could be presented now. */
export async function prepareCloudFile(
  damType: StorageProvider,
  file: DamBrowseItem,
  place: ProviderPlace,
): Promise<void> {
  const listed = await fetchPreparedFiles(damType).catch(() => undefined);
  if (!listed) {
    const text = `${file.name}: your prepared files could not be loaded. Please try again.`;
    toast.error("Failed to prepare file", text, { group: "dam-load-error" });
    return;
  }
  const copies = listed.filter(({ assetId }) => assetId === file.id);
  // Also from another page of the same person, such as a meeting's.
  const isShown = (id: string) => sharedStore.get(isFileOnAirAtom)(id) || isSourceInUse(isFileWithKey(id));
  const isOnAir = () => isCloudFileOnAir(isShown, file.id, copies);
  const begin = async () => {
    if (!isOnAir()) return beginPreparation(damType, file, place, copies.length > 0);
    toast.info(`${file.name} is on air. Stop presenting to replace it.`, { group: "duplicate-file" });
  };
  const isDrmOn = sharedStore.get(drmActiveAtom);
  const isReady = copies.some(({ drmProtected }) => !isDrmOn || drmProtected !== false);
  if (!isReady || isOnAir()) return begin();
  dialogs.open(DialogKind.Confirm, {
    title: `Replace ${file.name}?`,
    body: "You can't present this file until its new version is prepared.",
    confirmLabel: "Replace",
    onConfirm: begin,
  });
}

/**
 * Has the service turn a cloud file into what viewers play. The outcome arrives on the event channel. A former copy is
 * removed only when the service begins.
 */
async function beginPreparation(
  damType: StorageProvider,
  file: DamBrowseItem,
  { accountId, folderId }: ProviderPlace,
  hasCopy: boolean,
): Promise<void> {
  const { id: assetId, name: fileName, thumbnailUrl, createdAt } = file;
  if (!getSocket()) return console.error("[DAMBrowser] Cannot prepare file: missing socket");
  if (isAlreadyPreparing(assetId)) {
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
    ...{ source: damType, fileName, frameioAssetId: assetId, status: "uploading", useMediaPackage, useDrm },
    thumbnailUrl: thumbnailUrl ?? undefined,
    duration: file.duration ?? undefined,
    fileSize: file.fileSize ?? undefined,
    providerPlace: { accountId, folderId, createdAt },
  });
  streaming.noteAddition(() => {
    const shown = sharedStore.get(presentedSourceAtom)?.damFile;
    return shown !== undefined && providerIdOf(shown) === assetId;
  });
  if (useMediaPackage) adjustMediaPackageChannelCount(1);

  const originalUrl = await resolveDownloadUrl(damType, assetId, accountId);
  // Cancelled while the URL was awaited.
  if (!uploadQueue.getItemById(id)) return;
  const socket = getSocket();
  if (!originalUrl || !socket) {
    const { label } = CLOUD_PROVIDERS[damType];
    const text =
      damType === "box" ? "Failed to start Box file preparation" : `Failed to get file URL from ${label}`;
    // The row of a former copy presents that.
    const next = hasCopy ? "Press + to try again." : "Click its row to try again.";
    const check = `If that doesn't help, check in ${label} that you may download the file.`;
    toast.error(text, `${next} ${check}`, { group: "dam-load-error" });
    return hasCopy ? dropPreparation(assetId) : failPreparation(assetId, text);
  }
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
  if (item.useMediaPackage && isUnderWay(item)) adjustMediaPackageChannelCount(-1);
}

/** Keeps its row, with the reason: whoever prepares several files may not see the notice. */
export function failPreparation(assetId: string, error: string): void {
  const item = findPreparation(assetId);
  if (!item || !isUnderWay(item)) return;
  uploadQueue.updateItem(item.id, { status: "failed", error });
  if (item.useMediaPackage) adjustMediaPackageChannelCount(-1);
}

export async function retryPreparation(assetId: string): Promise<void> {
  const item = findPreparation(assetId);
  if (!item || !isStorageProvider(item.source)) return;
  if (!item.providerPlace) {
    toast.info(`Re-add "${item.fileName}" from cloud storage to try again.`, { group: "retry-upload" });
    return;
  }
  const { source, fileName: name, thumbnailUrl, duration, fileSize } = item;
  const { createdAt, ...place } = item.providerPlace;
  await prepareCloudFile(source, { id: assetId, name, thumbnailUrl, duration, fileSize, createdAt }, place);
}

/** Files of which this page is removing a prepared copy, or one that was being made. */
const losingCopy = new Set<string>();

/**
 * "dam-file-removed" names no mode and no attempt: the removal of a prepared copy must not end a preparation for the
 * other mode, nor that of a cancelled one the next. It also follows each failure.
 */
export function dropRemovedPreparation(assetId: string): void {
  if (!losingCopy.delete(assetId) && findPreparation(assetId)?.status !== "failed") dropPreparation(assetId);
}

export async function cancelPreparation(
  damType: StorageProvider,
  assetId: string,
  mode?: PreparedFilesMode,
): Promise<void> {
  if (findPreparation(assetId)?.status === "failed") return dropPreparation(assetId);
  losingCopy.add(assetId);
  try {
    await damApi.deleteDamCache(damType, assetId, mode);
    dropPreparation(assetId);
  } catch (error) {
    losingCopy.delete(assetId);
    console.error("[DAMBrowser] Failed to cancel file preparation:", error);
    toast.error("Failed to cancel", "The file is still being prepared. Please try again.", {
      group: "dam-load-error",
    });
  }
}

/** For the files of one place in a provider's browser. */
export const useDamPrepare = (damType: StorageProvider, place: ProviderPlace) => ({
  prepare: (file: DamBrowseItem) => prepareCloudFile(damType, file, place),
  cancel: ({ id }: DamBrowseItem) => cancelPreparation(damType, id),
});

/** The service prepares files alike for all modes but channels. What is on air already goes on. */
export function cancelForOtherStorage({ from, to }: Pick<DeliveryChange, "from" | "to">): void {
  if ((from === "mediapackage") === (to === "mediapackage")) return;
  const onAir = sharedStore.get(presentedSourceAtom)?.damFile;
  for (const { id, source, useMediaPackage } of sharedStore.get(uploadQueueAtom).filter(isUnderWay)) {
    if (!isStorageProvider(source) || (onAir && providerIdOf(onAir) === id)) continue;
    void cancelPreparation(source, id, useMediaPackage ? "mediapackage" : "s3");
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
    toast.error("Failed to remove file", "It is in your list again. Please try once more.");
    losingCopy.delete(assetId);
    restore();
    if (isChannel) void syncMediaPackageChannels({ force: true });
  }
  await refreshPreparedFiles(damType);
}
