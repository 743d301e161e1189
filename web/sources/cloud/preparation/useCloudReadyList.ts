import { useMemo } from "react";
import type { PreparedDamFile } from "../../../api/damApi";
import { isStorageProvider, STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { useAtomValue } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import type { DamType } from "../../../stores/vocabulary";
import { toast } from "../../../ui/toast";
import { selectDamFile } from "../../files/damFileSelection";
import type { ReadyItem } from "../../rows/readyItem";
import { preparationToReadyItem, preparedAssetToReadyItem } from "../../rows/readyItems";
import type { ReadyList } from "../../rows/readyList";
import { cancelPreparation, removePreparedFile } from "./cloudPreparation";
import { useAllPreparedFiles } from "./preparedFiles";

/** The rows of cloud files: those being prepared, then those that can be presented. */
export function cloudReadyItems(
  files: readonly PreparedDamFile[],
  queue: readonly UploadQueueItem[],
): ReadyItem[] {
  const preparations = queue.filter((item) => isStorageProvider(item.source) && item.status !== "completed");
  const isPrepared = ({ providerAssetId }: UploadQueueItem) =>
    files.some(({ assetId }) => assetId === providerAssetId);
  return [
    ...preparations
      .filter((item) => !isPrepared(item))
      .map((item) => ({ ...preparationToReadyItem(item), selectable: false })),
    ...files.map((file): ReadyItem => {
      const { useDrm } = queue.find(({ providerAssetId }) => providerAssetId === file.assetId) ?? {};
      const row = preparedAssetToReadyItem({ ...file, drmProtected: file.drmProtected ?? useDrm });
      const running = preparations.find(({ providerAssetId }) => providerAssetId === file.assetId);
      return running && running.progress < 100
        ? { ...row, status: "buffering", bufferingPercent: running.progress, hasEnoughSegments: true }
        : row;
    }),
  ];
}

/** Makes the file the selected source; a live presentation moves to it. */
export function selectCloudFile({
  id,
  assetId = id,
  name,
  thumbnailUrl,
  drmProtected,
  duration,
  ...facts
}: ReadyItem): Promise<boolean> {
  const { expiresAt, mediaPackageChannelId, playbackMode, isCustomerBucket } = facts;
  return selectDamFile(
    facts.source as DamType,
    { id: assetId, name, thumbnailUrl, drmProtected, duration },
    { expiresAt, mediaPackageChannelId, playbackMode, isCustomerBucket },
  );
}

export async function removeCloudFile({
  id,
  assetId,
  source,
  mediaPackageChannelId,
}: ReadyItem): Promise<void> {
  if (!isStorageProvider(source)) return;
  // Only a prepared row knows its asset apart from its id.
  if (!assetId) await cancelPreparation(source, id);
  else await removePreparedFile({ damType: source, assetId, mediaPackageChannelId });
}

export function useCloudReadyList(): ReadyList {
  const { files, isLoading } = useAllPreparedFiles();
  const queue = useAtomValue(uploadQueueAtom);
  return useMemo(
    () => ({
      sources: STORAGE_PROVIDERS,
      items: cloudReadyItems(files, queue),
      isLoading,
      select: selectCloudFile,
      remove: removeCloudFile,
      retry: ({ name }) =>
        toast.info(`Re-add "${name}" from cloud storage to try again.`, { group: "retry-upload" }),
    }),
    [files, queue, isLoading],
  );
}
