import { useRef, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { addMediaPackageFiles } from "../../ingest/channel/queue/mediaPackageQueue";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { ACCEPTED_VIDEO_TYPES, isVideoFileName, normalizeName } from "../../lib/fileNames";
import { preloadFFmpeg } from "../../media/ffmpeg/sharedFfmpeg";
import { desktopBridge } from "../../platform/desktopBridge";
import { FileBufferMode } from "../../policy/bufferModes";
import { fileBufferModeAtom, nextFileBufferModeAtom } from "../../policy/bufferState";
import { shouldStreamViaWebRTC } from "../../policy/fileOption";
import { drmActiveAtom } from "../../policy/securityState";
import { isJanusPublishingAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { DamType, type SourceType, StreamMode } from "../../stores/vocabulary";
import { offerSource } from "../../streaming/sources";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { showUnsupportedFile } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";

export interface LocalFileSelectOptions {
  /** Names the picker in analytics. */
  source?: string;
  multiple?: boolean;
  /** Takes the accepted files: nothing is queued or selected then. `firstPath` is absent in a browser. */
  onFilesSelected?(files: File[], firstPath?: string): void;
  /** Called once the accepted files are queued. */
  onFilesAdded?(files: File[], firstPath?: string): void;
  isDuplicateFile?(fileName: string): boolean;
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

const pathOf = (file: File) => desktopBridge()?.getPathForFile(file) || undefined;

/** Takes picked or dropped files. Those that are no videos, or are listed already, get a message. Never fails. */
export async function addLocalFiles(chosen: readonly File[], options: LocalFileSelectOptions): Promise<void> {
  const files = chosen.filter(({ name }) => {
    if (!isVideoFileName(name)) {
      showUnsupportedFile(name);
      return false;
    }
    if (!options.isDuplicateFile?.(name)) return true;
    showDuplicate(name);
    return false;
  });
  const [first] = files;
  if (!first) return;
  if (options.onFilesSelected) return options.onFilesSelected(files, pathOf(first));
  // Nothing may be stored in this mode. The channels' queue shows its own messages.
  if (sharedStore.get(fileBufferModeAtom) === FileBufferMode.MEDIAPACKAGE) return addMediaPackageFiles(files);
  // What is queued is found again by its name, which two files of different folders can share.
  const names = new Set<string>();
  for (const [index, file] of files.entries()) {
    const name = normalizeName(file.name);
    try {
      if (names.has(name)) showDuplicate(file.name);
      else await queueFile(file, pathOf(file));
    } catch (error) {
      console.error("[useLocalFileSelect] Failed to add the file:", error);
      return showFileNotAdded(file.name, files.length - index - 1);
    }
    names.add(name);
  }
  options.onFilesAdded?.(files, pathOf(first));
}

const showDuplicate = (name: string) =>
  toast.info(`"${name}" is already in your file list. Remove the existing entry to re-add it.`, {
    group: "duplicate-file",
  });

/** `others` were picked with it, and not added either. */
export const showFileNotAdded = (name: string, others = 0) =>
  toast.error(
    `Couldn't add "${name}"${others > 0 ? ` and ${others} more` : ""}`,
    "Check your connection and try again.",
  );

const isForRealTime = (hasLocalPath: boolean) =>
  shouldStreamViaWebRTC({
    bufferMode: sharedStore.get(nextFileBufferModeAtom),
    hasLocalPath,
    isWebRTCStreaming: sharedStore.get(isJanusPublishingAtom),
  });

/** Queues a file for real-time or buffered delivery, and selects it when nothing is selected. */
async function queueFile(file: File, filePath: string | undefined): Promise<void> {
  const { name } = file;
  const isRealTime = isForRealTime(filePath !== undefined);
  if (filePath) streamingStoreActions.setFilePath(name, filePath);
  streamingStoreActions.setPerFileStreamMode(name, isRealTime ? StreamMode.WebRTC : StreamMode.DAM);
  const [queued] = await uploadQueue.addFilesToQueue([file], filePath, isRealTime);
  if (!queued) return;
  if (!isRealTime) {
    offerSource({ type: "dam", damFile: { assetId: queued.id, name, damType: DamType.LOCAL } });
  } else if (filePath && !sharedStore.get(selectedSourceAtom) && !sharedStore.get(drmActiveAtom)) {
    await streaming.selectSource({ type: "file", filePath });
  }
}
