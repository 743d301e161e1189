import { useMemo } from "react";
import type { PreparedDamFile } from "../../../api/damApi";
import { useUploadQueue } from "../../../ingest/upload/queue/uploadQueue";
import { isSameName } from "../../../lib/fileNames";
import { formatDateTimeSlashed } from "../../../lib/formatters";
import { isStorageProvider, STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { findReplacement, type UploadQueueItem } from "../../../stores/uploadQueueState";
import type { DamType } from "../../../stores/vocabulary";
import { askToRemove } from "../../files/confirmRemoval";
import { selectDamFile } from "../../files/damFileSelection";
import type { ReadyItem } from "../../rows/readyItem";
import { preparedAssetToReadyItem, uploadToReadyItem } from "../../rows/readyItems";
import type { ReadyList } from "../../rows/readyList";
import { cancelPreparation, isUnderWay, removePreparedFile, retryPreparation } from "./cloudPreparation";
import { useAllPreparedFiles } from "./preparedFiles";

/** Versions can share a name, and even a length. */
export const hasTwin = ({ name }: PreparedDamFile, files: readonly PreparedDamFile[]): boolean =>
  files.filter((file) => isSameName(file.name, name)).length > 1;

/** The rows of cloud files: those being prepared, or that could not be, then those that can be presented. */
export function cloudReadyItems(
  listed: readonly PreparedDamFile[],
  queue: readonly UploadQueueItem[],
): ReadyItem[] {
  const preparations = queue.filter((item) => isStorageProvider(item.source) && item.status !== "completed");
  const files = listed.filter(
    ({ assetId, mediaPackageChannelId }) => !findReplacement(queue, assetId, Boolean(mediaPackageChannelId)),
  );
  const isPrepared = ({ id }: UploadQueueItem) => files.some(({ assetId }) => assetId === id);
  return [
    ...preparations
      .filter((item) => !isPrepared(item))
      .map((item) => {
        const row = { ...uploadToReadyItem(item), selectable: false };
        return row.error ? { ...row, error: `Try again: ${row.error}` } : row;
      }),
    ...files.map((file): ReadyItem => {
      const { useDrm } = queue.find(({ id }) => id === file.assetId) ?? {};
      const row = preparedAssetToReadyItem({ ...file, drmProtected: file.drmProtected ?? useDrm });
      const running = preparations.find((item) => item.id === file.assetId && isUnderWay(item));
      if (running && running.progress < 100)
        return { ...row, status: "buffering", bufferingPercent: running.progress, hasEnoughSegments: true };
      const facts = ["Ready", row.durationLabel, formatDateTimeSlashed(file.createdAt)];
      return hasTwin(file, files) ? { ...row, facts: facts.filter((fact) => fact !== undefined) } : row;
    }),
  ];
}

/** The file of a prepared row, as it is selected. */
export function cloudPickOf({
  id,
  assetId = id,
  name,
  thumbnailUrl,
  drmProtected,
  duration,
  createdAt,
  ...facts
}: ReadyItem): Parameters<typeof selectDamFile> {
  const { expiresAt, mediaPackageChannelId, playbackMode, isCustomerBucket } = facts;
  return [
    facts.source as DamType,
    { id: assetId, name, thumbnailUrl, drmProtected, duration, createdAt },
    { expiresAt, mediaPackageChannelId, playbackMode, isCustomerBucket },
  ];
}

/** Makes the file the selected source; a live presentation moves to it. */
export const selectCloudFile = (item: ReadyItem): Promise<boolean> => selectDamFile(...cloudPickOf(item));

/** Removes a prepared copy after a question, as the file would have to be prepared again. */
export async function removeCloudFile(row: ReadyItem): Promise<void> {
  const { id, name, assetId, source, mediaPackageChannelId } = row;
  if (!isStorageProvider(source)) return;
  // Only a prepared row knows its asset apart from its id.
  if (!assetId) await cancelPreparation(source, id);
  else
    askToRemove(`Remove ${name}?`, "prepare", () =>
      removePreparedFile({ damType: source, assetId, mediaPackageChannelId }),
    );
}

export function useCloudReadyList(): ReadyList {
  const { files, isLoading } = useAllPreparedFiles();
  const { queue } = useUploadQueue();
  return useMemo(
    () => ({
      sources: STORAGE_PROVIDERS,
      items: cloudReadyItems(files, queue),
      isLoading,
      select: selectCloudFile,
      remove: removeCloudFile,
      retry: ({ id }) => void retryPreparation(id),
    }),
    [files, queue, isLoading],
  );
}
