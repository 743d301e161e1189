import type { DesktopApi } from "../../src/shared/desktopApi";
import { isSameName } from "../lib/fileNames";
import { publisherRoomIdAtom } from "../stores/activityState";
import type { LocalFileRecord } from "../stores/localFiles";
import { isPresentingAtom } from "../stores/presentation";
import { fileNameOf, type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { uploadQueueAtom } from "../stores/uploadQueueState";
import { DamType, StreamMode } from "../stores/vocabulary";
import { setSelectedSource } from "./store/presentationSetters";
import { beginWork } from "./store/presentationWork";
import { setModeSwitchInProgress } from "./store/streamingGuards";
import { playbackStateAtom } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";
import type { StreamingActions } from "./streamingActions";

type FileMode = typeof StreamMode.DAM | typeof StreamMode.WebRTC;

export interface SwitchModeDeps {
  engine: () => DesktopApi["streaming"] | undefined;
  listLocalFiles: () => Promise<LocalFileRecord[]>;
  /** Tells the room that its real-time file is gone. */
  clearRoomPlayback: (roomId: string) => void;
  pauseRoomAt: (roomId: string, position: number) => void;
  showError: (title: string, body?: string) => void;
}

export function createModeSwitch(deps: SwitchModeDeps, actions: StreamingActions) {
  async function storedCopy(name: string, knownKey?: string): Promise<SelectedSource | null> {
    const listed = knownKey ? [] : await deps.listLocalFiles().catch(() => []);
    const assetId = knownKey ?? listed.find((file) => isSameName(file.name, name))?.s3Key;
    if (assetId) return { type: "dam", damFile: { assetId, name, damType: DamType.LOCAL } };
    console.warn("[switchMode] cannot switch to DAM: no s3Key found — file was never buffered");
    return null;
  }

  function localCopy(filePath: string | undefined): SelectedSource | null {
    if (filePath) return { type: "file", filePath };
    console.warn("[switchMode] cannot switch to WebRTC: no local path found");
    return null;
  }

  /** Selects the copy, paused at the position. Rejects when the file is gone. */
  async function selectAt(source: SelectedSource, position: number): Promise<void> {
    const engine = deps.engine();
    setSelectedSource(source);
    streamingStoreActions.setPlaybackState({ currentTime: position, isPlaying: false });
    if (!source.filePath || !engine) return;
    const { success, error } = await engine.selectFileSource(source.filePath);
    if (!success) throw new FileGoneError(error || "File is no longer available on disk");
    await engine.pausePlayback();
    await engine.seekTo(position);
  }

  /** Moves a file between real-time and buffered delivery, keeping its position. Returns whether it could. */
  return async function switchMode(
    mode: FileMode,
    knownKey?: string,
    fileName?: string,
    keepsMode = false,
  ): Promise<boolean> {
    const current = sharedStore.get(selectedSourceAtom);
    if (!current) return false;
    const name = fileName ?? fileNameOf(current);
    if (!name) {
      await actions.stopStreaming();
      return false;
    }
    const item = sharedStore.get(uploadQueueAtom).find((one) => isSameName(one.fileName, name));
    const toBuffered = mode === StreamMode.DAM;
    const isBuffering = toBuffered && item !== undefined && !["completed", "failed"].includes(item.status);
    const isUploaded = item?.source === DamType.LOCAL && !item.uploadDeferred && item.status !== "failed";
    const copy = toBuffered
      ? await storedCopy(name, knownKey ?? (isUploaded ? item.id : undefined))
      : localCopy(item?.localFilePath);
    if (!copy) return false;

    const { thumbnailUrl, vttUrl, fileSize } = current;
    const isSameFile = isSameName(fileNameOf(current), name);
    const position = (isSameFile && sharedStore.get(playbackStateAtom)?.currentTime) || 0;
    const select = () => selectAt({ ...copy, thumbnailUrl, vttUrl, fileSize }, position);
    if (!keepsMode || isBuffering) streamingStoreActions.setStreamMode(mode);
    const isLive = sharedStore.get(isPresentingAtom);
    // What is live goes on until the copy can take its place.
    const isReplaced = isLive && !isBuffering;
    const work = isReplaced ? beginWork("switching") : undefined;
    work?.take(copy);
    setModeSwitchInProgress(true);
    try {
      await select();
      if (isReplaced) await actions.replacePresentation({}, work);
      if (isLive && !isReplaced) return true;
      if (toBuffered) await deps.engine()?.clearSource();
      const roomId = sharedStore.get(publisherRoomIdAtom);
      if (roomId && !isSameFile) deps.clearRoomPlayback(roomId);
      if (roomId && toBuffered) deps.pauseRoomAt(roomId, position);
      return true;
    } catch (error) {
      console.error("[switchMode] The switch failed:", error);
      if (error instanceof FileGoneError) deps.showError(error.message);
      return !(error instanceof FileGoneError);
    } finally {
      // The buffered preview clears it once it has moved to the position.
      if (!(toBuffered && isSameFile)) setModeSwitchInProgress(false);
      work?.end();
      await actions.readEngineStatus();
    }
  };
}

class FileGoneError extends Error {}
