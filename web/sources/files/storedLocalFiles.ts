import type { LocalFileRecord } from "../../api/damApi";
import { damApi } from "../../api/damApi";
import { apiErrorStatus } from "../../api/errors";
import {
  beginRemoval,
  endRemoval,
  postponeRemoval,
  unsentRemovalNames,
} from "../../ingest/upload/queue/unsentRemovals";
import { assetIdOf, isSameStorageKey, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { normalizeName, streamNameFromFile } from "../../lib/fileNames";
import { retryInBackground, retryPress } from "../../lib/retry";
import { desktopBridge } from "../../platform/desktopBridge";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { isOwnPresentationKnownAtom } from "../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { forgetUploadedVersion } from "../../stores/uploadedVersions";
import {
  completedUploadsAtom,
  LOCAL_FILE_TTL_MS,
  type UploadQueueItem,
  uploadHistoryAtom,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import {
  deselectSource,
  explainWithdrawal,
  isFileWith,
  isFileWithKey,
  isSourceInUse,
} from "../../streaming/sources";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";

const UNDO_MS = 8_000;

const TAG = "[useLocalFileList]";

const isSameName = (one: string, other: string) => normalizeName(one) === normalizeName(other);

/** The user's uploads, as the service last listed them for this workspace. */
export const localFileRecordsAtom = atom<readonly LocalFileRecord[]>([]);
export const isLoadingLocalFilesAtom = atom(false);

/** The storage key of the selected source, when that is an upload. */
export const selectedLocalAssetIdAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  return file?.damType === DamType.LOCAL ? file.assetId : null;
});

/** Stream names of files that were removed a moment ago: "Undo" lists them again. */
const removedAtom = atom<ReadonlySet<string>>(new Set<string>());
export const isRemovedAtom = atom((get) => {
  const removed = get(removedAtom);
  return (s3Key: string): boolean => removed.has(streamNameFromFile(s3Key));
});

/** Newest first: one file for each name, and an older copy if that is selected or presented. */
export const storedLocalFilesAtom = atom((get) => {
  const current = [get(activeDamAssetIdAtom), get(selectedLocalAssetIdAtom)];
  const names = new Set<string>();
  return get(localFileRecordsAtom)
    .filter(({ isPrepared }) => isPrepared)
    .sort((a, b) => b.uploadedAt - a.uploadedAt)
    .filter(({ name, s3Key }) => {
      const isNewest = !names.has(normalizeName(name));
      names.add(normalizeName(name));
      return isNewest || current.some((key) => isSameStorageKey(key, s3Key));
    });
});

/** Whether there is a newer version of a stored film, also one that is still being uploaded. */
export const isFormerVersionAtom = atom((get) => {
  const files = get(localFileRecordsAtom);
  const uploads = get(uploadQueueAtom).filter(
    (item) =>
      item.source === DamType.LOCAL &&
      !item.uploadDeferred &&
      !files.some(({ s3Key, isPrepared }) => isPrepared && isSameStorageKey(s3Key, assetIdOf(item))),
  );
  return ({ name, uploadedAt }: LocalFileRecord): boolean =>
    files.some((next) => next.uploadedAt > uploadedAt && isSameName(next.name, name)) ||
    uploads.some(
      (next) =>
        isSameName(next.fileName, name) &&
        // After a failure here, the film can have been uploaded from another computer.
        (next.status !== "failed" || next.addedAt > uploadedAt),
    );
});

export const readyLocalFilesAtom = atom((get) => {
  const isRemoved = get(isRemovedAtom);
  const onAir = get(activeDamAssetIdAtom);
  return get(storedLocalFilesAtom).filter(({ s3Key }) => !isRemoved(s3Key) || isSameStorageKey(onAir, s3Key));
});

/** Stream names. A fetch that was under way must not bring these back. */
const removing = new Set<string>();
type Listing = Promise<readonly LocalFileRecord[] | null>;
let newest: Listing = Promise.resolve(null);
let reading = new AbortController();
/** Aborted once the list is forgotten: a retry would name its files in another workspace, or for somebody else. */
let deleting = new AbortController();

/**
 * Fetches the list, as soon as the service can give it. Resolves with the newest one, also when a later fetch brings it;
 * with null when it is refused or forgotten.
 */
export function refreshLocalFiles(): Listing {
  reading.abort();
  reading = new AbortController();
  const { signal } = reading;
  newest = fetchLocalFiles(signal).then((files) => (signal.aborted ? newest : files));
  return newest;
}

async function fetchLocalFiles(signal: AbortSignal): Listing {
  // An upload that finishes after the request may be missing in the response.
  let finished: readonly UploadQueueItem[] = [];
  const request = () => {
    finished = sharedStore.get(completedUploadsAtom);
    return damApi.getLocalFiles();
  };
  const listed = await retryInBackground(request, signal).catch((error: unknown) => {
    if (!signal.aborted) console.warn(`${TAG} fetch failed:`, error);
    return null;
  });
  if (signal.aborted) return null;
  sharedStore.set(isLoadingLocalFilesAtom, false);
  if (!listed) return null;
  const gone = new Set([...removing, ...unsentRemovalNames()]);
  const files = listed.filter(({ s3Key }) => !gone.has(streamNameFromFile(s3Key)));
  sharedStore.set(localFileRecordsAtom, files);
  mirrorIntoHistory(files);
  dropDeletedUploads(finished, files);
  return files;
}

/** The first fetch in a workspace. A selected file that the service no longer has is withdrawn. */
export async function loadLocalFiles(): Promise<void> {
  sharedStore.set(isLoadingLocalFilesAtom, true);
  const queued = sharedStore.get(uploadQueueAtom);
  const files = await refreshLocalFiles();
  const selected = sharedStore.get(selectedLocalAssetIdAtom);
  if (!files || !selected) return;
  // A file that was just queued is not at the service yet. One that has left the queue with this list may be presented,
  // and belong to the former workspace.
  const uploads = [...queued, ...sharedStore.get(uploadQueueAtom)];
  const known = [...files.map(({ s3Key }) => s3Key), ...uploads.map(assetIdOf)];
  if (known.some((key) => isSameStorageKey(key, selected))) return;
  const isLost = isFileWithKey(selected);
  // The list is of one workspace. What a meeting presents may have been started in another one.
  if (!desktopBridge()) return deselectSource(isLost);
  explainWithdrawal(isLost);
  await streaming.withdraw(isLost);
}

export function forgetLocalFiles(): void {
  reading.abort();
  deleting.abort();
  deleting = new AbortController();
  newest = Promise.resolve(null);
  sharedStore.set(localFileRecordsAtom, []);
  sharedStore.set(isLoadingLocalFilesAtom, false);
}

/** Deletes the files that have outlived their day, which begins when they are complete. `nowMs` is of the service's clock. */
export async function sweepExpiredFiles(nowMs: number): Promise<void> {
  const keys = sharedStore
    .get(localFileRecordsAtom)
    .flatMap(({ s3Key, uploadedAt, isPrepared }) =>
      isPrepared && uploadedAt && nowMs - uploadedAt >= LOCAL_FILE_TTL_MS ? [s3Key] : [],
    );
  if (keys.length === 0) return;
  explainWithdrawal(isFileWith((key) => keys.some((one) => isSameStorageKey(key, one))));
  await deleteFiles(keys, retryInBackground);
}

/**
 * Makes place for another version of a stored film. Unless that can be presented at once, this one stays until the other
 * is stored whole: an upload takes its time, and can fail.
 */
export function makePlaceOf(film: NamedFile, isForRealTime: boolean): void {
  if (isForRealTime || sharedStore.get(isRemovedAtom)(film.s3Key))
    void removeLocalFile(film, { isReplaced: true });
  // The history has one row for each name, which is the next version's from now on.
  else uploadQueue.removeFileUploadFileByS3Key(film.s3Key);
}

/**
 * Deletes the former versions of what this page has uploaded whole, unless somebody sees them. What is left after a
 * reload goes after its day.
 */
export async function sweepFormerVersions(): Promise<void> {
  if (!sharedStore.get(isOwnPresentationKnownAtom)) return;
  const uploaded = sharedStore.get(completedUploadsAtom).map(assetIdOf);
  const listed = sharedStore.get(storedLocalFilesAtom);
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  const isReplaced = (file: LocalFileRecord) =>
    listed.some(
      ({ name, s3Key }) =>
        isSameName(name, file.name) && uploaded.some((key) => isSameStorageKey(s3Key, key)),
    );
  const keys = sharedStore
    .get(localFileRecordsAtom)
    .filter((file) => file.isPrepared && !listed.includes(file) && isReplaced(file))
    .map(({ s3Key }) => s3Key)
    .filter((s3Key) => !isOnAir(s3Key) && !isSourceInUse(isFileWithKey(s3Key)));
  if (keys.length > 0) await deleteFiles(keys, retryInBackground);
}

/** Removed files that "Undo" can bring back, by normalized name. */
const undoable = new Map<string, { keys: string[]; timer: ReturnType<typeof setTimeout> }>();
const noticeOf = (name: string) => `removed-file:${name}`;

/** From now on the removal can't be undone, or it has been. */
function endUndo(name: string): string[] {
  const { keys, timer } = undoable.get(name) ?? { keys: [] };
  undoable.delete(name);
  clearTimeout(timer);
  toast.dismiss(noticeOf(name));
  const ended = keys.map(streamNameFromFile);
  sharedStore.set(removedAtom, (removed) => new Set([...removed].filter((one) => !ended.includes(one))));
  return keys;
}

export function restoreRemoved(fileName: string): void {
  for (const key of endUndo(normalizeName(fileName))) endRemoval(key);
}

// By then they are on their way to the service. The next person must not send them again.
provideSignOutCleaner("storedFiles", () => {
  for (const name of undoable.keys()) restoreRemoved(name);
});

/**
 * Takes a file off the lists at once, and off the service after a moment for "Undo". That has a time of its own, as notices
 * wait for their reader. If the page goes first, the file goes with it.
 */
export function removeWithUndo(file: NamedFile): void {
  const name = normalizeName(file.name);
  endUndo(name);
  const keys = withCopies(file);
  sharedStore.set(removedAtom, (removed) => new Set([...removed, ...keys.map(streamNameFromFile)]));
  void streaming.callOff(isFileWithKey(file.s3Key));
  for (const s3Key of keys) beginRemoval({ s3Key });
  const timer = setTimeout(() => {
    // Another page of the presenter can have put it on air since.
    if (!sharedStore.get(isFileOnAirAtom)(file.s3Key)) void removeLocalFile(file);
    else toast.info(`${file.name} is on air from another window, and wasn't removed.`);
    restoreRemoved(file.name);
  }, UNDO_MS);
  undoable.set(name, { keys, timer });
  toast.action(`${file.name} removed`, {
    actions: [{ label: "Undo", onClick: () => restoreRemoved(file.name) }],
    autoClose: false,
    group: noticeOf(name),
  });
}

type NamedFile = Pick<LocalFileRecord, "s3Key" | "name">;

/** Its key, and those of all older copies of its name but the one on air. */
function withCopies({ s3Key, name }: NamedFile): string[] {
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  const files = sharedStore.get(localFileRecordsAtom);
  const { uploadedAt = Infinity } = files.find((file) => isSameStorageKey(file.s3Key, s3Key)) ?? {};
  const copies = files.filter(
    (file) => isSameName(file.name, name) && file.uploadedAt <= uploadedAt && !isOnAir(file.s3Key),
  );
  return [...new Set([s3Key, ...copies.map((file) => file.s3Key)])];
}

/**
 * Deletes a file together with every older copy of its name. One whose next version is uploaded already stays off the
 * lists however long that takes: it would hide the new one.
 */
export async function removeLocalFile(file: NamedFile, { isReplaced = false } = {}): Promise<void> {
  // One of them can have gone on air since.
  for (const key of endUndo(normalizeName(file.name))) endRemoval(key);
  streamingStoreActions.removeFilePath(file.name);
  if (await deleteFiles(withCopies(file), isReplaced ? retryInBackground : retryPress)) return;
  toast.error(`Couldn't remove "${file.name}". Please try again.`);
  await refreshLocalFiles();
}

/** Takes files off every list at once, and then off the service. Resolves with false if one of them is still there. */
async function deleteFiles(keys: string[], retry: typeof retryInBackground): Promise<boolean> {
  const { signal } = deleting;
  const isAmong = (key: string) => keys.some((one) => isSameStorageKey(key, one));
  sharedStore.set(localFileRecordsAtom, (files) => files.filter(({ s3Key }) => !isAmong(s3Key)));
  for (const key of keys) {
    removing.add(streamNameFromFile(key));
    beginRemoval({ s3Key: key });
    const item = sharedStore.get(uploadQueueAtom).find((one) => isSameStorageKey(assetIdOf(one), key));
    if (item) uploadQueue.removeFromQueue(item.id);
    uploadQueue.removeFileUploadFileByS3Key(key);
  }
  // Viewers hear of the end before their segments vanish.
  await streaming.withdraw(isFileWith(isAmong));
  const remove = (s3Key: string) =>
    retry(() => damApi.deleteLocalFile({ s3Key }), signal).catch((error: unknown) => {
      // The response of an earlier try can have been lost.
      if (apiErrorStatus(error) !== 404) throw error;
    });
  const results = await Promise.allSettled(keys.map(remove));
  for (const [index, key] of keys.entries()) {
    removing.delete(streamNameFromFile(key));
    if (results[index]?.status === "fulfilled") forgetUploadedVersion(key);
    if (signal.aborted && results[index]?.status === "rejected") postponeRemoval(key);
    else endRemoval(key);
  }
  const failure = results.find((result) => result.status === "rejected");
  if (!failure || signal.aborted) return true;
  console.error(`${TAG} Failed to delete local file:`, failure.reason);
  return false;
}

/** Entries without a storage key are this page's running or real-time files, which the service does not list. */
function mirrorIntoHistory(files: readonly LocalFileRecord[]): void {
  for (const { source, s3Key } of sharedStore.get(uploadHistoryAtom)) {
    const isGone =
      source === DamType.LOCAL && s3Key && !files.some((file) => isSameStorageKey(file.s3Key, s3Key));
    if (isGone) uploadQueue.removeFileUploadFileByS3Key(s3Key);
  }
  const isFormer = sharedStore.get(isFormerVersionAtom);
  for (const file of files) if (file.isPrepared && !isFormer(file)) uploadQueue.listStoredFile(file);
}

/** A file that was deleted elsewhere during an outage could otherwise not be added again. */
function dropDeletedUploads(finished: readonly UploadQueueItem[], files: readonly LocalFileRecord[]): void {
  for (const item of finished) {
    const isStored = files.some(({ s3Key }) => isSameStorageKey(s3Key, assetIdOf(item)));
    if (item.source === DamType.LOCAL && !isStored) uploadQueue.removeFromQueue(item.id);
  }
}
