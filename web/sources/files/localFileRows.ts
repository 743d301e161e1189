import { MixpanelEvent } from "../../analytics/events";
import { fileExtensionOf } from "../../analytics/fileExtension";
import { mixpanelService } from "../../analytics/service";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { folderOf, isSameStorageKey } from "../../lib/fileNames";
import { drmBlockReason, drmStateForUpload } from "../../policy/deliveryOptions";
import { drmActiveAtom, drmEnforcedAtom, forensicActiveAtom } from "../../policy/securityState";
import { activeDamAssetIdAtom, streamingStatusAtom } from "../../stores/activityState";
import type { LocalFileRecord } from "../../stores/localFiles";
import { isPresentingAtom, presentedSourceAtom, shownSourceAtom } from "../../stores/presentation";
import { isRealTimeFile } from "../../stores/selectedSource";
import { atom, type Getter, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { currentUploadAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { isPresentedWithDrmAtom } from "../../streaming/protectionBlock";
import { isEngineOnFile } from "../../streaming/sources";
import { streaming } from "../../streaming/streaming";
import { cutText, withCuts } from "../rows/cuts";
import { localUploadItem } from "../rows/localUploadItem";
import type { ReadyItem } from "../rows/readyItem";
import { readyItemLabels } from "../rows/readyItems";
import { confirmRemoval } from "./confirmRemoval";
import { keepOnAir, type PickedDamFile, selectDamFile } from "./damFileSelection";
import { hasNewerExportAtom, newerExportOfAtom, showNewerExport } from "./newerExport";
import { pressUpload } from "./pressUpload";
import { storedFileItem } from "./storedFileItem";
import {
  isLoadingLocalFilesAtom,
  readyLocalFilesAtom,
  removeWithUndo,
  selectedLocalAssetIdAtom,
} from "./storedLocalFiles";
import { addNewerExport, retryUpload, useLocalFileSelect } from "./useLocalFileSelect";

/** A file of this computer in the console's list, with what a click does. */
export interface LocalFileRow {
  item: ReadyItem;
  /** It is selected, or presented. */
  isCurrent: boolean;
  select(): void;
  /** Absent for the file that is being presented. */
  remove?(): void;
  /** Adds what was exported over its file since. */
  addNewerExport?(): void;
}

/**
 * The uploads that have failed, then those that run, then those that wait, with the real-time files, which wait for ever.
 * Of each, the newest comes first.
 */
const localInProgressQueueAtom = atom((get) => {
  const current = get(currentUploadAtom);
  const rankOf = ({ id, status }: UploadQueueItem) => {
    if (status === "failed") return 0;
    return status !== "queued" || id === current?.id ? 1 : 2;
  };
  return get(uploadQueueAtom)
    .filter(({ source, status }) => source === DamType.LOCAL && status !== "completed")
    .sort((a, b) => rankOf(a) - rankOf(b) || b.addedAt - a.addedAt);
});

const isShownRealTimeFile = (get: Getter, { uploadDeferred, localFilePath }: UploadQueueItem) =>
  uploadDeferred === true && isRealTimeFile(get(shownSourceAtom), localFilePath);

/** First what isn't complete, then the stored films. The forensic watermark hides what is buffered and not on air. */
export const localFileRowsAtom = atom((get): LocalFileRow[] => {
  const isForensic = get(forensicActiveAtom);
  const isActive = (key: string) => isSameStorageKey(get(activeDamAssetIdAtom), key);
  const isCurrent = (key: string) => isSameStorageKey(get(shownSourceAtom)?.damFile?.assetId, key);
  const isCurrentEntry = (item: UploadQueueItem) => isShownRealTimeFile(get, item) || isCurrent(item.id);

  const readyFiles = get(readyLocalFilesAtom).filter(({ s3Key }) => !isForensic || isActive(s3Key));
  const entries = get(localInProgressQueueAtom).filter((item) => {
    if (isShownRealTimeFile(get, item)) return true;
    if (isForensic && !item.uploadDeferred && !isActive(item.id)) return false;
    // A stored film hides its own upload, and never another file of its name.
    return !readyFiles.some(({ s3Key }) => isSameStorageKey(s3Key, item.id));
  });
  return withCuts([
    ...entries.map((item) => localQueueItemToRow(get, item, isCurrentEntry(item))),
    ...readyFiles.map((file) => storedFileToRow(get, file, isCurrent(file.s3Key), isActive(file.s3Key))),
  ]);
});

function localQueueItemToRow(get: Getter, entry: UploadQueueItem, isCurrent: boolean): LocalFileRow {
  const { fileName: name, localFilePath: filePath, thumbnailUrl, vttUrl, duration, fileSize } = entry;
  const isRealTime = entry.uploadDeferred === true && entry.status === "queued";
  const isActive = isSameStorageKey(get(activeDamAssetIdAtom), entry.id);
  const isLive = isCurrent && get(isPresentingAtom);
  const isPresented = isActive || (isRealTime && isRealTimeFile(get(presentedSourceAtom), filePath));
  const hasNewerExport = isRealTime && isPresented && get(hasNewerExportAtom);
  const isDrmOn = get(drmActiveAtom);
  const reason = isRealTime
    ? drmBlockReason(isDrmOn, get(drmEnforcedAtom))
    : drmStateForUpload(isDrmOn, entry.useDrm).disabledReason;
  const item: ReadyItem = isRealTime
    ? {
        id: entry.id,
        name,
        thumbnailUrl,
        ...readyItemLabels(entry),
        status: "ready",
        source: "webrtc",
        selectable: true,
        addedAt: entry.addedAt,
        modifiedAt: entry.file?.lastModified,
        folder: folderOf(filePath),
        facts: hasNewerExport ? ["There is a newer export."] : undefined,
      }
    : { ...localUploadItem(get, entry), vttUrl, ...(isActive && { isDrm: get(isPresentedWithDrmAtom) }) };
  return {
    item: {
      ...item,
      selectable: item.selectable && !reason,
      ...(reason && !isLive && { disabledReason: reason, facts: undefined }),
    },
    isCurrent,
    select() {
      if (entry.status === "failed") return void retryUpload(entry);
      if (!isRealTime && !pressUpload(entry.id)) return;
      if (hasNewerExport) return void showNewerExport();
      // A file that can't be opened stays selected. By now its drive may be back, or its download complete.
      const isOpened = () => isEngineOnFile(sharedStore.get(streamingStatusAtom).source?.video, filePath);
      if (isCurrent && keepOnAir() && !(isRealTime && !isOpened())) return;
      if (!isRealTime)
        return selectStoredFile({
          id: entry.id,
          name,
          thumbnailUrl,
          vttUrl,
          duration,
          fileSize,
          drmProtected: entry.useDrm,
        });
      if (!filePath) return;
      mixpanelService.track(MixpanelEvent.DesktopApplyFileSource, { fileName: name });
      void streaming.selectSource({ type: "file", filePath });
    },
    remove: isPresented ? undefined : () => confirmRemoval(entry, cancelEntry),
  };
}

function storedFileToRow(
  get: Getter,
  file: LocalFileRecord,
  isCurrent: boolean,
  isActive: boolean,
): LocalFileRow {
  const stored = storedFileItem(get, file);
  const newerExport = get(newerExportOfAtom)(file.s3Key);
  const { isDrm, disabledReason } = drmStateForUpload(get(drmActiveAtom), file.drmProtected);
  return {
    item: {
      ...stored,
      isDrm: isActive ? get(isPresentedWithDrmAtom) : isDrm,
      selectable: !disabledReason,
      disabledReason: isActive ? undefined : disabledReason,
      newerExport: newerExport ? "found" : undefined,
      cut: newerExport === null ? cutText(stored) : undefined,
    },
    isCurrent,
    addNewerExport: newerExport ? () => void addNewerExport(newerExport) : undefined,
    select: () => selectReadyFile(file),
    ...(!isActive && { remove: () => removeReadyFile(file) }),
  };
}

function selectReadyFile(file: LocalFileRecord): void {
  const stored = storedFileItem(sharedStore.get, file);
  selectStoredFile({ ...stored, fileSize: file.size ?? undefined }, stored.expiresAt);
}

function removeReadyFile(file: LocalFileRecord): void {
  mixpanelService.track(MixpanelEvent.DesktopLocalUploadRemoveFile, { fileName: file.name });
  removeWithUndo(file);
}

function selectStoredFile(file: PickedDamFile, expiresAt?: number): void {
  if (file.id === sharedStore.get(activeDamAssetIdAtom) && keepOnAir()) return;
  mixpanelService.track(MixpanelEvent.DesktopLocalUploadSelectFile, {
    fileName: file.name,
    sourceContainer: fileExtensionOf(file.name),
    fileSizeBytes: file.fileSize,
    durationSec: file.duration,
    assetId: file.id,
  });
  void selectDamFile(DamType.LOCAL, file, { expiresAt });
}

async function cancelEntry(entry: UploadQueueItem): Promise<void> {
  mixpanelService.track(MixpanelEvent.DesktopLocalUploadCancelUpload, { fileName: entry.fileName });
  // First, so that viewers hear of the end before their segments vanish.
  await streaming.withdraw((source) =>
    entry.uploadDeferred
      ? isRealTimeFile(source, entry.localFilePath)
      : isSameStorageKey(source.damFile?.assetId, entry.id),
  );
  void uploadQueue.discardUpload(uploadQueue.getItemById(entry.id) ?? entry);
}

/** The files of this computer: those that the service holds, those on their way, and the way to add more. */
export function useLocalFileList({ pickerSource = "local_upload_panel" } = {}) {
  const { openFilePicker } = useLocalFileSelect({ source: pickerSource });
  return {
    readyFiles: useAtomValue(readyLocalFilesAtom),
    localInProgressQueue: useAtomValue(localInProgressQueueAtom),
    isLoadingFiles: useAtomValue(isLoadingLocalFilesAtom),
    selectedAssetId: useAtomValue(selectedLocalAssetIdAtom),
    activeDAMAssetId: useAtomValue(activeDamAssetIdAtom),
    handleSelectFile: selectReadyFile,
    handleRemoveFile: removeReadyFile,
    handleCancel(id: string): void {
      const item = uploadQueue.getItemById(id);
      if (item) confirmRemoval(item, cancelEntry);
    },
    handleAddFiles: openFilePicker,
  };
}
