import type { DesktopApi } from "../../src/shared/desktopApi";
import { isSameName, isSameStorageKey } from "../lib/fileNames";
import { publisherRoomIdAtom } from "../stores/activityState";
import { type LocalFileRecord, localFileRecordsAtom } from "../stores/localFiles";
import { isPresentingAtom, presentedSourceAtom } from "../stores/presentation";
import {
  fileNameOf,
  isRealTimeFile,
  type SelectedSource,
  selectedSourceAtom,
} from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { uploadedVersionOfAtom } from "../stores/uploadedVersions";
import { factsOfUpload, type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { type FileFacts, isSameContent } from "../stores/uploadRules";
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
  /** Tells the room that its real-time file is gone. */
  clearRoomPlayback: (roomId: string) => void;
  pauseRoomAt: (roomId: string, position: number) => void;
  showError: (title: string, body?: string) => void;
}

/** Asks whether the film may go over to real time. Resolves with the answer. */
type RealtimeGuard = (film: SelectedSource) => Promise<boolean>;
let mayGoRealTime: RealtimeGuard = async () => true;

/** For a page that uploads: it knows what would be lost. */
export function onSwitchToRealTime(guard: RealtimeGuard): void {
  mayGoRealTime = guard;
}

/** A file of this computer, as the service stores it or the engine plays it. */
interface Copy extends FileFacts {
  id: string;
  /** Absent for one that is only played from its path. Viewers can load a "playable" one, which isn't whole yet. */
  storage?: "whole" | "playable" | "buffering";
}

/** Several cuts can bear the name. What is stored whole comes first. */
function copiesNamed(
  name: string,
  uploads: readonly UploadQueueItem[] = sharedStore.get(uploadQueueAtom),
  history: readonly LocalFileRecord[] = sharedStore.get(localFileRecordsAtom),
): Copy[] {
  const stored = history
    .filter((film) => film.isPrepared && isSameName(film.name, name))
    .map(({ s3Key: id, size }): Copy => {
      return { id, name, size, ...sharedStore.get(uploadedVersionOfAtom)(id), storage: "whole" };
    });
  const queued = uploads
    .filter((item) => item.source === DamType.LOCAL && isSameName(item.fileName, name))
    .filter(({ status }) => status !== "failed")
    .map((item): Copy => {
      const copy = { ...factsOfUpload(item), id: item.id };
      if (item.uploadDeferred) return copy;
      const { status } = item;
      return { ...copy, storage: STORAGE_OF[status] ?? "buffering" };
    });
  return [...stored, ...queued];
}

const STORAGE_OF: Partial<Record<UploadQueueItem["status"], Copy["storage"]>> = {
  completed: "whole",
  processing: "playable",
};

/** The film itself or the same cut. One that is known to be another cut is no copy of it. */
function findCopy(film: FileFacts & { id?: string }, copies: readonly Copy[]): Copy | undefined {
  const isCertain = (copy: Copy) => copy.id === film.id || isSameContent(copy, film) === true;
  return copies.find(isCertain) ?? copies.find((copy) => isSameContent(copy, film) !== false);
}

/**
 * Whether viewers can load a film, and by which key. `film` tells which cut of the name is meant; without a copy of it, the
 * caller's own key counts.
 */
function readinessOfFilm(
  fileName: string,
  uploads: readonly UploadQueueItem[],
  history: readonly LocalFileRecord[],
  fallbackKey: string | null = null,
  film: FileFacts = { name: fileName },
) {
  const stored = copiesNamed(fileName, uploads, history).filter(({ storage }) => storage !== undefined);
  const copy = findCopy(film, stored);
  return {
    s3Key: copy?.id ?? fallbackKey,
    isReady: copy ? copy.storage !== "buffering" : fallbackKey !== null,
    isWhole: copy?.storage === "whole" || !copy,
  };
}

function findBuffered(name: string, film: FileFacts, knownKey?: string) {
  const isMeant = (key: string) => !knownKey || isSameStorageKey(key, knownKey);
  const { s3Key, isWhole } = readinessOfFilm(
    name,
    sharedStore.get(uploadQueueAtom).filter(({ id }) => isMeant(id)),
    sharedStore.get(localFileRecordsAtom).filter(({ s3Key }) => isMeant(s3Key)),
    knownKey,
    knownKey ? undefined : film,
  );
  const assetId = knownKey ?? s3Key;
  if (!assetId) {
    console.warn("[switchMode] cannot switch to DAM: no s3Key found — file was never buffered");
    return null;
  }
  const source: SelectedSource = { type: "dam", damFile: { assetId, name, damType: DamType.LOCAL } };
  return { source, isBuffering: !isWhole };
}

function findRealTime(film: FileFacts, copies: readonly Copy[]) {
  const onDisk = copies.filter(({ path }) => path !== undefined);
  const filePath = findCopy(film, onDisk)?.path;
  if (!filePath) {
    console.warn("[switchMode] cannot switch to WebRTC: no local path found");
    return null;
  }
  return { source: { type: "file", filePath } satisfies SelectedSource, isBuffering: false };
}

export function createModeSwitch(deps: SwitchModeDeps, actions: StreamingActions) {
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

  /**
   * Moves a file between real-time and buffered delivery, keeping its position. Returns whether it did. No screen offers it
   * yet.
   */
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
    const { thumbnailUrl, vttUrl, fileSize, damFile } = current;
    const isSameFile = isSameName(fileNameOf(current), name);
    const copies = copiesNamed(name);
    // What was stored from the same path can be an earlier export.
    const listed = copies.find(({ id, path, storage }) =>
      storage ? isSameStorageKey(id, damFile?.assetId) : isRealTimeFile(current, path),
    );
    const film = listed ?? { name, size: isSameFile ? fileSize : undefined };
    const toBuffered = mode === StreamMode.DAM;
    const copy = toBuffered ? findBuffered(name, film, knownKey) : findRealTime(film, copies);
    if (!copy || (!toBuffered && !(await mayGoRealTime(copy.source)))) return false;

    const { source, isBuffering } = copy;
    const position = (isSameFile && sharedStore.get(playbackStateAtom)?.currentTime) || 0;
    if (!keepsMode || isBuffering) streamingStoreActions.setStreamMode(mode);
    const isLive = sharedStore.get(isPresentingAtom);
    const onAir = sharedStore.get(presentedSourceAtom);
    // What is live goes on until the copy can take its place.
    const isReplaced = isLive && !isBuffering;
    const work = isReplaced ? beginWork("switching") : undefined;
    work?.take(source);
    setModeSwitchInProgress(true);
    let isHandedOver = false;
    try {
      await selectAt({ ...source, thumbnailUrl, vttUrl, fileSize }, position);
      if (isReplaced) await actions.replacePresentation({}, work);
      if (isLive && !isReplaced) return true;
      if (toBuffered) await deps.engine()?.clearSource();
      const roomId = sharedStore.get(publisherRoomIdAtom);
      if (roomId && !isSameFile) deps.clearRoomPlayback(roomId);
      if (roomId && toBuffered) deps.pauseRoomAt(roomId, position);
      isHandedOver = toBuffered && isSameFile;
      return true;
    } catch (error) {
      console.error("[switchMode] The switch failed:", error);
      if (error instanceof FileGoneError) deps.showError(error.message);
      else if (onAir && sharedStore.get(presentedSourceAtom) === onAir) {
        // The copy got no seat, and the room stays on its film.
        setSelectedSource(current);
        if (!toBuffered) void deps.engine()?.clearSource();
      }
      return false;
    } finally {
      // The buffered preview clears it once it has moved to the position.
      if (!isHandedOver) setModeSwitchInProgress(false);
      work?.end();
      await actions.readEngineStatus();
    }
  };
}

class FileGoneError extends Error {}
