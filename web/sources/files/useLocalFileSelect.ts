import { useRef, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { addMediaPackageFiles } from "../../ingest/channel/queue/mediaPackageQueue";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { ACCEPTED_VIDEO_TYPES, isVideoFileName } from "../../lib/fileNames";
import { isReadable } from "../../media/container/sourceFile";
import { preloadFFmpeg } from "../../media/ffmpeg/sharedFfmpeg";
import { desktopBridge } from "../../platform/desktopBridge";
import { isChannelModeAtom, nextFileBufferModeAtom } from "../../policy/bufferState";
import { shouldStreamViaWebRTC } from "../../policy/fileOption";
import { drmActiveAtom } from "../../policy/securityState";
import { isJanusPublishingAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import type { UploadQueueItem } from "../../stores/uploadQueueState";
import { DamType, type SourceType, StreamMode } from "../../stores/vocabulary";
import { offerSource } from "../../streaming/sources";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { askToReAddFile, showUnsupportedFile } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import {
  findListedFile,
  type ListedEntry,
  localPathOf,
  type PickedFile,
  sortPickedFiles,
} from "./pickedFile";

export interface LocalFileSelectOptions {
  /** Names the picker in analytics. */
  source?: string;
  multiple?: boolean;
  /** Takes the accepted files: nothing is queued or selected then. `firstPath` is absent in a browser. */
  onFilesSelected?(files: File[], firstPath?: string): void;
  /** Called once the accepted files are queued. */
  onFilesAdded?(files: File[], firstPath?: string): void;
  /** The entry of this name in the caller's list, if that is another one than the list of local files. */
  findListed?(fileName: string, isForRealTime: boolean): ListedEntry | undefined;
}

/** The one file picker behind every action that adds a video. */
export function useLocalFileSelect(options: LocalFileSelectOptions = {}) {
  const [isFilePickerOpen, setOpen] = useState(false);
  const latest = useRef(options);
  latest.current = options;
  const isOpen = useRef(false);

  function markOpen(open: boolean): void {
    isOpen.current = open;
    setOpen(open);
  }

  async function openFilePicker(): Promise<void> {
    if (isOpen.current) return;
    const { source = "unknown", multiple = true, onFilesSelected } = latest.current;
    markOpen(true);
    mixpanelService.track(MixpanelEvent.DesktopOpenFileUploadSelection, { source });
    // It is a large download, which the person's choice gives time for.
    const isBuffered = !onFilesSelected && !isForRealTime(desktopBridge() !== undefined);
    if (isBuffered) preloadFFmpeg().catch(() => {});
    const files = await chooseFiles(multiple, () => markOpen(false));
    if (files.length === 0) {
      mixpanelService.track(MixpanelEvent.DesktopCloseFileUploadSelection, { reason: "cancelled" });
      return;
    }
    mixpanelService.track(MixpanelEvent.DesktopApplyFileUploadSource, { fileCount: files.length, source });
    await addLocalFiles(files, latest.current);
  }

  return { openFilePicker, isFilePickerOpen };
}

/** What the file chooser offers for each kind of source; null where it is no local file. */
const FILE_TYPES: Record<SourceType, string | null> = {
  file: ACCEPTED_VIDEO_TYPES,
  dam: ACCEPTED_VIDEO_TYPES,
  screen: null,
  window: null,
  premiere: null,
  miris: null,
  screenshare: null,
};

/** Not every browser reports a cancelled chooser, so `onClosed` is also called when the window has the focus back. */
function chooseFiles(multiple: boolean, onClosed: () => void): Promise<File[]> {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    accept: [...new Set(Object.values(FILE_TYPES))].filter(Boolean).join(","),
    hidden: true,
    multiple,
  });
  return new Promise((resolve) => {
    const finish = () => {
      window.removeEventListener("focus", onClosed);
      input.remove();
      onClosed();
      resolve([...(input.files ?? [])]);
    };
    input.addEventListener("change", finish);
    input.addEventListener("cancel", finish);
    window.addEventListener("focus", onClosed, { once: true });
    document.body.appendChild(input).click();
  });
}

/** Lists picked or dropped files. One that is listed already goes on, or takes the place of its former version. */
export async function addLocalFiles(chosen: readonly File[], options: LocalFileSelectOptions): Promise<void> {
  for (const { name } of chosen) if (!isVideoFileName(name)) showUnsupportedFile(name);
  const files = chosen.filter(({ name }) => isVideoFileName(name));
  const [first] = files;
  if (!first) return;
  const { onFilesSelected, findListed = findListedFile } = options;
  if (onFilesSelected && !options.findListed) return onFilesSelected(files, localPathOf(first));
  const picked = files.map((file) => ({ file, path: localPathOf(file) }));
  const find = (name: string) => findListed(name, isForRealTime(localPathOf(first) !== undefined));
  await sortPickedFiles(picked, find, async (added) => {
    const [{ path } = {}] = added;
    const handles = added.map(({ file }) => file);
    if (onFilesSelected) return onFilesSelected(handles, path);
    // Nothing may be stored in this mode. They are listed at once, and the next question doesn't wait for their channels.
    if (sharedStore.get(isChannelModeAtom)) void addMediaPackageFiles(handles);
    else await queueFiles(added);
    options.onFilesAdded?.(handles, path);
  });
}

/** For a press on a failed row: as if its file were picked again. */
export async function retryUpload({ file, fileName, isChanged }: UploadQueueItem): Promise<void> {
  // A reload has lost the file, or it was changed since: Firefox still reads it then.
  const isCurrent = file instanceof File && !isChanged;
  if (isCurrent && (await isReadable(file))) await addLocalFiles([file], { source: "retry" });
  else askToReAddFile(fileName);
}

const isForRealTime = (hasLocalPath: boolean) =>
  shouldStreamViaWebRTC({
    bufferMode: sharedStore.get(nextFileBufferModeAtom),
    hasLocalPath,
    isWebRTCStreaming: sharedStore.get(isJanusPublishingAtom),
  });

/** Queues files for real-time or buffered delivery, and selects the first when nothing is selected. */
async function queueFiles(files: readonly PickedFile[]): Promise<void> {
  const queued = files.flatMap(({ file, path }) => {
    const isRealTime = isForRealTime(path !== undefined);
    if (path) streamingStoreActions.setFilePath(file.name, path);
    streamingStoreActions.setPerFileStreamMode(file.name, isRealTime ? StreamMode.WebRTC : StreamMode.DAM);
    return uploadQueue.addFilesToQueue([file], path, isRealTime).map((one) => ({ ...one, path, isRealTime }));
  });
  for (const { id: assetId, file, path: filePath, isRealTime } of queued) {
    if (!isRealTime) {
      offerSource({ type: "dam", damFile: { assetId, name: file.name, damType: DamType.LOCAL } });
    } else if (filePath && !sharedStore.get(selectedSourceAtom) && !sharedStore.get(drmActiveAtom)) {
      await streaming.selectSource({ type: "file", filePath });
    }
  }
}
