import { damApi } from "../../api/damApi";
import { apiErrorStatus } from "../../api/errors";
import {
  beginRemoval,
  endRemoval,
  postponeRemoval,
  unsentRemovalNames,
} from "../../ingest/upload/queue/unsentRemovals";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { revokeReadGrant } from "../../ingest/upload/resume/ReadGrant";
import { isSameName, isSameStorageKey, streamNameFromFile } from "../../lib/fileNames";
import { retryInBackground, retryPress } from "../../lib/retry";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { drmActiveAtom } from "../../policy/securityState";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { type LocalFileRecord, localFileRecordsAtom } from "../../stores/localFiles";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { isFileOnAirAtom, isPresentationUnderWayAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { forgetVersion, uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import {
  completedUploadsAtom,
  factsOfUpload,
  LOCAL_FILE_TTL_MS,
  type UploadQueueItem,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import { type FileFacts, isSameContent } from "../../stores/uploadRules";
import { DamType } from "../../stores/vocabulary";
import { deselectSource, explainWithdrawal, isFileWith, isFileWithKey } from "../../streaming/sources";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";

const UNDO_MS = 8_000;

const TAG = "[useLocalFileList]";

export const isLoadingLocalFilesAtom = atom(false);

/** The storage key of the selected source, when that is an upload. */
export const selectedLocalAssetIdAtom = atom((get) => {
  const file = get(selectedSourceAtom)?.damFile;
  return file?.damType === DamType.LOCAL ? file.assetId : null;
});

type NamedFile = Pick<LocalFileRecord, "s3Key" | "name">;

/** Removed a moment ago: "Undo" lists them again. */
const removedFilesAtom = atom<readonly NamedFile[]>([]);
export const isRemovedAtom = atom((get) => {
  const removed = get(removedFilesAtom);
  return (s3Key: string): boolean => removed.some((file) => isSameStorageKey(file.s3Key, s3Key));
});

/** Newest first. */
export const storedLocalFilesAtom = atom((get) =>
  get(localFileRecordsAtom)
    .filter(({ isPrepared }) => isPrepared)
    .sort((a, b) => b.uploadedAt - a.uploadedAt),
);

/** While DRM is on, a film without it is of no use beside the same cut with it. */
const isOutdoneAtom = atom((get) => {
  if (!get(drmActiveAtom)) return () => false;
  const versionOf = get(uploadedVersionOfAtom);
  const factsOf = ({ s3Key, name, size }: LocalFileRecord): FileFacts => {
    const { modifiedAt, size: pickedSize = size } = versionOf(s3Key);
    return { name, size: pickedSize, modifiedAt };
  };
  const uploads = get(uploadQueueAtom).filter(
    ({ source, status, useDrm, uploadDeferred }) =>
      source === DamType.LOCAL && !uploadDeferred && status !== "failed" && useDrm !== false,
  );
  const films = get(storedLocalFilesAtom).filter(({ drmProtected }) => drmProtected !== false);
  const cuts = [...uploads.map(factsOfUpload), ...films.map(factsOf)];
  return (film: LocalFileRecord): boolean =>
    film.drmProtected === false &&
    cuts.some((one) => isSameName(one.name, film.name) && isSameContent(factsOf(film), one));
});

export const readyLocalFilesAtom = atom((get) => {
  const isRemoved = get(isRemovedAtom);
  const isOutdone = get(isOutdoneAtom);
  const onAir = get(activeDamAssetIdAtom);
  return get(storedLocalFilesAtom).filter(
    (file) => isSameStorageKey(onAir, file.s3Key) || !(isRemoved(file.s3Key) || isOutdone(file)),
  );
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
  const known = [...files.map(({ s3Key }) => s3Key), ...uploads.map(({ id }) => id)];
  if (known.some((key) => isSameStorageKey(key, selected))) return;
  const isLost = isFileWithKey(selected);
  // The list is of one workspace. What a meeting presents may have been started in another one.
  if (!getDesktopBridge()) return deselectSource(isLost);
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

/** A presentation that goes on in another room is over for a moment, for the presenter's other pages. */
const NEXT_PRESENTATION_MS = 30_000;
let presentedAt = Number.NEGATIVE_INFINITY;

/**
 * Deletes the files that have outlived their day, which begins when they are complete, but none during a presentation or
 * just after it: the next one may come back to them. `nowMs` is of the service's clock.
 */
export async function sweepExpiredFiles(nowMs: number): Promise<void> {
  // Another page may present, or this one from before its reload. Until that is known, nothing is deleted.
  const own = sharedStore.get(ownPresentationAtom);
  if (own || sharedStore.get(isPresentationUnderWayAtom)) presentedAt = performance.now();
  if (own === undefined || performance.now() - presentedAt < NEXT_PRESENTATION_MS) return;
  const keys = sharedStore
    .get(localFileRecordsAtom)
    .filter(
      ({ uploadedAt, isPrepared }) => isPrepared && uploadedAt && nowMs - uploadedAt >= LOCAL_FILE_TTL_MS,
    )
    .map(({ s3Key }) => s3Key);
  if (keys.length > 0) await deleteFiles(keys, retryInBackground);
}

const REMOVED_NOTICE = "removed-files";
let undoTimer: ReturnType<typeof setTimeout> | undefined;

/** From now on these removals can't be undone, or they have been. */
function endUndo(ended: readonly NamedFile[]): void {
  if (ended.length === 0) return;
  sharedStore.set(removedFilesAtom, (removed) => removed.filter((one) => !ended.includes(one)));
  for (const { s3Key } of ended) endRemoval(s3Key);
  showUndo();
}

export const restoreRemoved = (s3Key: string) =>
  endUndo(sharedStore.get(removedFilesAtom).filter((file) => isSameStorageKey(file.s3Key, s3Key)));

/** One notice for all: they would lie over the rows that are to be removed next. */
function showUndo(): void {
  const [first, ...others] = sharedStore.get(removedFilesAtom);
  if (!first) return void toast.dismiss(REMOVED_NOTICE);
  toast.action(others.length > 0 ? `${others.length + 1} files removed` : `${first.name} removed`, {
    actions: [{ label: "Undo", onClick: () => endUndo(sharedStore.get(removedFilesAtom)) }],
    autoClose: false,
    group: REMOVED_NOTICE,
  });
}

// By then they are on their way to the service. The next person must not send them again.
provideSignOutCleaner("storedFiles", () => endUndo(sharedStore.get(removedFilesAtom)));

/**
 * Takes a file off the lists at once, and off the service after a moment for "Undo". That has a time of its own, as notices
 * wait for their reader. If the page goes first, the file goes with it.
 */
export function removeWithUndo(file: NamedFile): void {
  restoreRemoved(file.s3Key);
  sharedStore.set(removedFilesAtom, (removed) => [...removed, file]);
  void streaming.callOff(isFileWith((key) => isSameStorageKey(key, file.s3Key)));
  beginRemoval({ s3Key: file.s3Key });
  showUndo();
  clearTimeout(undoTimer);
  undoTimer = setTimeout(() => {
    const removed = sharedStore.get(removedFilesAtom);
    endUndo(removed);
    for (const one of removed) void removeLocalFile(one);
  }, UNDO_MS);
}

/** Older uploads of its name that were never finished: they have no row of their own. */
function findLeftovers({ s3Key, name }: NamedFile): NamedFile[] {
  const files = sharedStore.get(localFileRecordsAtom);
  const { uploadedAt = 0 } = files.find((file) => isSameStorageKey(file.s3Key, s3Key)) ?? {};
  const queued = sharedStore.get(uploadQueueAtom).map(({ id }) => id);
  return files
    .filter((file) => !file.isPrepared && file.uploadedAt < uploadedAt && isSameName(file.name, name))
    .filter((file) => !queued.some((id) => isSameStorageKey(id, file.s3Key)));
}

/** Another computer can still upload one of them. The service only tells it by the name. */
async function deleteLeftovers(leftovers: readonly NamedFile[]): Promise<void> {
  const isUploading = ({ name }: NamedFile) =>
    damApi.checkFileExists(name).then(
      ({ transcodingStatus }) => transcodingStatus === "processing",
      () => true,
    );
  const { signal } = deleting;
  const areUploading = await Promise.all(leftovers.map(isUploading));
  if (signal.aborted) return;
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  const keys = leftovers.filter((_, index) => !areUploading[index]).map(({ s3Key }) => s3Key);
  const gone = keys.filter((key) => !isOnAir(key));
  if (gone.length > 0) await deleteFiles(gone, retryInBackground);
}

/** Deletes a file together with its leftovers. */
export async function removeLocalFile(file: NamedFile): Promise<void> {
  const { s3Key, name } = file;
  // Another page of the presenter can have put it on air since.
  if (sharedStore.get(isFileOnAirAtom)(s3Key))
    return void toast.info(`${name} is on air from another window, and wasn't removed.`);
  const leftovers = findLeftovers(file);
  if (await deleteFiles([s3Key], retryPress)) return deleteLeftovers(leftovers);
  toast.error(`Couldn't remove "${name}". Please try again.`);
  await refreshLocalFiles();
}

/** Takes files off every list at once, and then off the service. Resolves with false if one of them is still there. */
async function deleteFiles(keys: string[], retry: typeof retryInBackground): Promise<boolean> {
  const { signal } = deleting;
  const isAmong = (key: string) => keys.some((one) => isSameStorageKey(key, one));
  for (const key of keys) {
    removing.add(streamNameFromFile(key));
    beginRemoval({ s3Key: key });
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
    if (results[index]?.status === "fulfilled") {
      const { path } = sharedStore.get(uploadedVersionOfAtom)(key);
      forgetVersion(key);
      revokeReadGrant(path);
    }
    if (signal.aborted && results[index]?.status === "rejected") postponeRemoval(key);
    else endRemoval(key);
  }
  const failure = results.find((result) => result.status === "rejected");
  if (!failure || signal.aborted) return true;
  console.error(`${TAG} Failed to delete local file:`, failure.reason);
  return false;
}

/** A file that was deleted elsewhere during an outage could otherwise not be added again. */
function dropDeletedUploads(finished: readonly UploadQueueItem[], files: readonly LocalFileRecord[]): void {
  for (const item of finished) {
    const isStored = files.some(({ s3Key }) => isSameStorageKey(s3Key, item.id));
    if (item.source === DamType.LOCAL && !isStored) uploadQueue.removeFromQueue(item.id);
  }
}
