import { useRef } from "react";
import type { GrantedFile } from "../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { addMediaPackageFiles } from "../../ingest/channel/queue/mediaPackageQueue";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { createRangeFile } from "../../ingest/upload/resume/resumeBufferedUploadItem";
import { ACCEPTED_VIDEO_TYPES, baseFileName, isVideoFileName } from "../../lib/fileNames";
import { isReadable } from "../../media/container/sourceFile";
import { preloadFFmpeg } from "../../media/ffmpeg/sharedFfmpeg";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { isChannelModeAtom } from "../../policy/bufferState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { askToReAddFile, showUnsupportedFile } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import {
  isForChannel,
  isForRealTime,
  type ListedEntry,
  listFiles,
  listLocalFiles,
  localPathOf,
  type PickedFile,
  placePickedFiles,
  tellOfDuplicate,
} from "./pickedFile";

export interface LocalFileSelectOptions {
  /** Names the picker in analytics. */
  source?: string;
  multiple?: boolean;
  /** Takes the accepted files: nothing is queued then. `firstPath` is absent in a browser. */
  onFilesSelected?(files: File[], firstPath?: string): void;
  /** Hears of the accepted files once they are queued. */
  onFilesAdded?(files: File[], firstPath?: string): void;
  /** For a list that takes no second file of a name. @public */
  isDuplicateFile?(name: string): boolean;
  /** The caller's list, if that is another one than the list of local files. */
  listFiles?(): readonly ListedEntry[];
  /** What waits for the next start keeps waiting for it. */
  isForLater?: boolean;
}

/** The page has one, whichever action opens it. */
const isFilePickerOpenAtom = atom(false);

/** The one file picker behind every action that adds a video. */
export function useLocalFileSelect(options: LocalFileSelectOptions = {}) {
  const latest = useRef(options);
  latest.current = options;
  return {
    openFilePicker: () => openFilePicker(() => latest.current),
    isFilePickerOpen: useAtomValue(isFilePickerOpenAtom),
  };
}

async function openFilePicker(options: () => LocalFileSelectOptions): Promise<void> {
  if (sharedStore.get(isFilePickerOpenAtom)) return;
  const { source = "unknown", multiple = true, onFilesSelected } = options();
  sharedStore.set(isFilePickerOpenAtom, true);
  mixpanelService.track(MixpanelEvent.DesktopOpenFileUploadSelection, { source });
  // It is a large download, which the person's choice gives time for.
  const isBuffered = !onFilesSelected && !isForRealTime(getDesktopBridge() !== undefined);
  if (isBuffered) preloadFFmpeg().catch(() => {});
  const files = await chooseFiles(multiple, () => sharedStore.set(isFilePickerOpenAtom, false));
  if (files.length === 0) {
    mixpanelService.track(MixpanelEvent.DesktopCloseFileUploadSelection, { reason: "cancelled" });
    return;
  }
  mixpanelService.track(MixpanelEvent.DesktopApplyFileUploadSource, { fileCount: files.length, source });
  await addLocalFiles(files, { ...options(), isForLater: true });
}

/** Not every browser reports a cancelled chooser, so `onClosed` is also called when the window has the focus back. */
function chooseFiles(multiple: boolean, onClosed: () => void): Promise<File[]> {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    accept: ACCEPTED_VIDEO_TYPES,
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

/** Lists picked or dropped files. One that is listed already goes on; any other is added beside what is there. */
export async function addLocalFiles(
  chosen: readonly File[],
  options: LocalFileSelectOptions = {},
): Promise<void> {
  const files = chosen.filter(({ name }) => {
    if (!isVideoFileName(name)) return void showUnsupportedFile(name);
    return options.isDuplicateFile?.(name) ? void tellOfDuplicate(name) : true;
  });
  const [first] = files;
  if (!first) return;
  const { onFilesSelected, onFilesAdded, listFiles: list = listFiles, isForLater } = options;
  if (onFilesSelected && !options.listFiles) return onFilesSelected(files, localPathOf(first));
  const picked = files.map((file) => ({ file, path: localPathOf(file) }));
  const add = async (added: PickedFile[], next?: PickedFile) => {
    const handles = files.filter((file) => added.some((one) => one.file === file));
    if (onFilesSelected) return onFilesSelected(handles, added[0]?.path);
    if (!isForChannel()) queueFiles(added);
    else {
      if (!sharedStore.get(isChannelModeAtom))
        toast.info("Buffering without caching", "What you have added is listed once you stop presenting.");
      void addMediaPackageFiles(handles, next?.file);
    }
    onFilesAdded?.(handles, added[0]?.path);
  };
  if (!isForLater) streaming.openNextStart();
  await placePickedFiles(picked, list, add, picked[0], tellOfDuplicate);
}

/** For a press on a failed row: as if its file were picked again. */
export async function retryUpload({ file, fileName, isChanged }: UploadQueueItem): Promise<void> {
  // A reload has lost the file, or it was changed since: Firefox still reads it then.
  const isCurrent = file instanceof File && !isChanged;
  if (isCurrent && (await isReadable(file))) await addLocalFiles([file], { source: "retry" });
  else askToReAddFile(fileName);
}

/** Adds what was exported over the file of a stored film, and uploads it now. */
export async function addNewerExport(found: GrantedFile): Promise<void> {
  const { path } = found;
  const files = getDesktopBridge()?.files;
  if (!files) return;
  const name = baseFileName(path) ?? path;
  // FFmpeg needs a picked file there.
  if (isForChannel()) return void askToReAddFile(name);
  const file = createRangeFile({ ...found, name, type: "" }, files);
  await placePickedFiles([{ file, path }], listLocalFiles, queueFiles);
  const item = sharedStore.get(uploadQueueAtom).find((one) => one.file === file);
  if (item) uploadQueue.press(item.id);
}

function queueFiles(files: readonly PickedFile[]): void {
  const now = Date.now();
  files.forEach(({ file, path }, index) => {
    // The lists begin with the newest addition, and keep the order of those that were picked together.
    uploadQueue.addFilesToQueue([file], path, isForRealTime(path !== undefined), now - index);
  });
}
