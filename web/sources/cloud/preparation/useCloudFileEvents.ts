import { useEffect } from "react";
import { damApi, type PreparedFilesMode } from "../../../api/damApi";
import { uploadQueue } from "../../../ingest/upload/queue/uploadQueue";
import { retryInBackground } from "../../../lib/retry";
import { onDeliveryChange } from "../../../policy/changeDelivery";
import { cloudProviderOf, isStorageProvider, STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { providerIdOf, selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType, PrepareStatus, type StorageProvider } from "../../../stores/vocabulary";
import { deselectSource, renewSelectedCopy } from "../../../streaming/sources";
import { streaming } from "../../../streaming/streaming";
import { damSourceOf } from "../../files/damFileSelection";
import { isIdle, selectStored } from "../../files/pickedFile";
import { type DamMessageHandlers, useDamSocketMessages } from "../../files/useDamSocketMessages";
import { withDamTokenRefresh } from "../../notes/withDamTokenRefresh";
import { preparedAssetToReadyItem } from "../../rows/readyItems";
import { trackDamBrowseEvent } from "../browser/damBrowseEvents";
import {
  cancelForOtherStorage,
  dropRemovedPreparation,
  failPreparation,
  findPreparation,
  isUnderWay,
} from "./cloudPreparation";
import { fetchPreparedFiles, preparationModeAtom, refreshPreparedFiles } from "./preparedFiles";
import { cloudPickOf } from "./useCloudReadyList";

const NOT_PREPARED_TEXT = "The file could not be prepared.";

type DamPrepareComplete = Parameters<NonNullable<DamMessageHandlers["onPrepareComplete"]>>[0];

/** Selects a file that this page had prepared, unless something else waits for the next start. Returns whether it did. */
async function selectWhenFree(damType: StorageProvider, event: DamPrepareComplete, item: UploadQueueItem) {
  const { assetId: id, duration, mediaPackageChannelId, mode: playbackMode, isCustomerBucket } = event;
  const isOfThisMode =
    Boolean(mediaPackageChannelId) === (sharedStore.get(preparationModeAtom) === "mediapackage");
  if (!isOfThisMode) return false;
  const { fileName: name, thumbnailUrl, vttUrl, fileSize, useDrm: drmProtected, providerPlace } = item;
  const facts = { thumbnailUrl, vttUrl, fileSize, duration: duration ?? undefined, drmProtected };
  const file = { id, name, createdAt: providerPlace?.createdAt, ...facts };
  const place = { mediaPackageChannelId, playbackMode, isCustomerBucket };
  return isIdle() && streaming.isNextStartOpen(item.addedAt) && selectStored(damType, file, place);
}

/** Start presents the selected file as it was prepared last, also while no panel lists it. */
async function renewSelection(damType?: StorageProvider, item?: UploadQueueItem): Promise<void> {
  const file = sharedStore.get(selectedSourceAtom)?.damFile;
  const provider = cloudProviderOf(file);
  if (!provider || (damType && damType !== provider)) return;
  const mode = file?.damType === DamType.MEDIAPACKAGE ? "mediapackage" : "s3";
  const copies = await fetchPreparedFiles(provider, mode).catch(() => []);
  renewSelectedCopy(
    copies.map((copy) => {
      const { drmProtected = copy.assetId === item?.id ? item.useDrm : undefined } = copy;
      return damSourceOf(...cloudPickOf(preparedAssetToReadyItem({ ...copy, drmProtected })));
    }),
  );
}

export const cloudFileHandlers: DamMessageHandlers = {
  onPlaybackReady(event) {
    if (!isStorageProvider(event.damType)) return;
    const { damType } = event;
    const item = findPreparation(event.assetId);
    void refreshPreparedFiles(damType).then(() => renewSelection(damType, item));
    if (item) void selectWhenFree(damType, event, item);
  },
  async onPrepareComplete(event) {
    const { damType, assetId } = event;
    if (!isStorageProvider(damType)) return;
    const item = findPreparation(assetId);
    const isSelected = item && selectWhenFree(damType, event, item);
    // First, or the file would for a moment look as if it were not prepared.
    await refreshPreparedFiles(damType);
    if (item) uploadQueue.removeFromQueue(item.id);
    await renewSelection(damType, item);
    if (!(await isSelected)) return;
    trackDamBrowseEvent(damType, "SelectSource", { sourceType: damType, assetId, fileName: item?.fileName });
  },
  onPrepareError({ damType, assetId, error }) {
    if (!isStorageProvider(damType)) return;
    const { useMediaPackage, useDrm } = findPreparation(assetId) ?? {};
    trackDamBrowseEvent(damType, "PrepareFileFailure", { assetId, error, useMediaPackage, useDrm });
    failPreparation(assetId, error ?? NOT_PREPARED_TEXT);
  },
  onFileRemoved({ damType, assetId }) {
    if (isStorageProvider(damType)) dropRemovedPreparation(assetId);
    void refreshPreparedFiles(isStorageProvider(damType) ? damType : undefined);
  },
  /** Asking the service to prepare a file once more could begin a second conversion, from a URL that has expired. */
  async onSocketReconnect(signal) {
    void refreshPreparedFiles().then(() => renewSelection());
    const awaited = sharedStore.get(uploadQueueAtom).filter(isUnderWay);
    for (const damType of STORAGE_PROVIDERS) {
      const items = awaited.filter(({ source }) => source === damType);
      for (const mode of ["s3", "mediapackage"] as const) {
        const ofMode = items.filter((item) => Boolean(item.useMediaPackage) === (mode === "mediapackage"));
        if (ofMode.length > 0) await finishPrepared(damType, mode, ofMode, signal);
      }
      for (const item of items) await noticeFailure(damType, item, signal).catch(() => {});
    }
  },
};

/** Takes in what became ready unheard. */
async function finishPrepared(
  damType: StorageProvider,
  mode: PreparedFilesMode,
  awaited: readonly UploadQueueItem[],
  signal: AbortSignal,
): Promise<void> {
  const files = await retryInBackground(() => damApi.getPreparedFiles(damType, mode), signal).catch(() => []);
  for (const file of files) {
    const isAwaited = awaited.some(
      ({ id, useDrm }) =>
        id === file.assetId && Boolean(useDrm) === Boolean(file.drmProtected ?? file.drmConfig),
    );
    if (isAwaited)
      cloudFileHandlers.onPrepareComplete?.({
        ...file,
        duration: file.duration ?? undefined,
        mode: file.playbackMode,
      });
  }
}

/** A failure that came unheard. Only the file's folder tells it. */
async function noticeFailure(damType: StorageProvider, item: UploadQueueItem, signal: AbortSignal) {
  const { accountId, folderId } = item.providerPlace ?? {};
  const isAwaited = () => findPreparation(item.id) === item;
  if (!accountId || !folderId) return;
  let next: string | null | undefined;
  do {
    if (!isAwaited()) return;
    const list = () => damApi.listFolderChildren(damType, accountId, folderId, next);
    const page = await retryInBackground(() => withDamTokenRefresh(damType, list), signal);
    const file = page.data.find(({ id }) => id === item.id);
    if (file?.status === PrepareStatus.NOT_PREPARED && isAwaited()) {
      failPreparation(item.id, NOT_PREPARED_TEXT);
      // The service had removed the former copy for this one.
      deselectSource(
        ({ damFile }) =>
          damFile !== undefined && cloudProviderOf(damFile) === damType && providerIdOf(damFile) === item.id,
      );
    }
    if (file || page.next === next) return;
    next = page.next;
  } while (next);
}

/** Follows the preparation of cloud files, for the whole page: it goes on while no panel is open. */
export function useCloudFileEvents(): void {
  useDamSocketMessages(cloudFileHandlers);
  useEffect(() => onDeliveryChange(cancelForOtherStorage), []);
}
