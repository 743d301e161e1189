import { isSameStorageKey } from "../../../lib/fileNames";
import { retryInBackground } from "../../../lib/retry";
import { noteAudioTracks } from "../../../media/audioTracks";
import { extractPoster } from "../../../media/thumbnails/poster";
import { localFileRecordsAtom } from "../../../stores/localFiles";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { provideSignOutCleaner } from "../../../stores/signOutCleaners";
import {
  activeUploadsAtom,
  completedUploadsAtom,
  currentUploadAtom,
  type FileUploadEntry,
  hasActiveUploadAtom,
  isSendingAtom,
  pendingUploadCountAtom,
  queuedUploadsAtom,
  type SpriteUrls,
  spriteUrlsAtom,
  type UploadFile,
  type UploadQueueItem,
  uploadAbortCallbackAtom,
  uploadHistoryAtom,
  uploadOutageAtom,
  uploadQueueAtom,
  upsertUploadItemAtom,
} from "../../../stores/uploadQueueState";
import { nextUpload, type UploadEvent } from "../../../stores/uploadRules";
import { DamType } from "../../../stores/vocabulary";
import { progressiveSessionsAtom, removeProgressiveSessionAtom } from "../engine/progressiveSession";
import { beginRemoval, endRemoval, requestRemoval, sendLastRemovals } from "./unsentRemovals";

type ItemPatch = Partial<UploadQueueItem>;
type Match = (item: UploadQueueItem) => boolean;
type NewItem = Pick<UploadQueueItem, "source" | "fileName"> & ItemPatch;

const hasId = (id: string) => (item: UploadQueueItem) => item.id === id;
const hasKey = (key: string) => (item: UploadQueueItem) => isSameStorageKey(item.id, key);

/** Both keep the list when nothing matches, so that nobody is notified. */
const removeItems = (matches: Match) =>
  sharedStore.set(uploadQueueAtom, (queue) =>
    queue.some(matches) ? queue.filter((item) => !matches(item)) : queue,
  );
const patchItems = (matches: Match, patch: ItemPatch) =>
  sharedStore.set(uploadQueueAtom, (queue) =>
    queue.some(matches) ? queue.map((item) => (matches(item) ? { ...item, ...patch } : item)) : queue,
  );

const updateItem = (id: string, patch: ItemPatch) => patchItems(hasId(id), patch);
/** What the service says of a cloud file that it prepares. This page's own uploads know better. */
const updateItemByAssetId = (assetId: string, patch: ItemPatch) =>
  patchItems(({ id, source }) => id === assetId && source !== DamType.LOCAL, patch);

/** Adds to what is known of a film. A new one counts as complete, and stays if the service lists it, too. */
function upsertFileUploadFile(entry: Omit<FileUploadEntry, "s3Key" | "drmProtected">): void {
  const { name: fileName, ...facts } = entry;
  const known = sharedStore.get(uploadQueueAtom).find(hasId(facts.id));
  const given = Object.fromEntries(Object.entries(facts).filter(([, value]) => value != null));
  const item = known ?? { ...facts, status: "completed", progress: 100, error: null };
  sharedStore.set(upsertUploadItemAtom, { ...item, ...given, fileName });
}

/** Takes a film off every list of this page. */
function removeFileUploadFile(key: string): void {
  removeItems(hasKey(key));
  sharedStore.set(localFileRecordsAtom, (files) =>
    files.filter(({ s3Key }) => !isSameStorageKey(s3Key, key)),
  );
}

function tell(id: string, event: UploadEvent): void {
  if (event.type === "stored") sharedStore.set(uploadOutageAtom, null);
  sharedStore.set(uploadQueueAtom, (queue) =>
    queue.map((item) => (item.id === id ? nextUpload(item, event) : item)),
  );
}

function append(given: NewItem): string {
  const id = given.id ?? given.frameioAssetId ?? crypto.randomUUID();
  const status = given.status ?? "queued";
  sharedStore.set(upsertUploadItemAtom, {
    s3Key: null,
    ...given,
    id,
    status,
    progress: 0,
    error: null,
    addedAt: given.addedAt ?? Date.now(),
  });
  return id;
}

function appendFile(file: UploadFile, facts: ItemPatch): string {
  const id = append({
    source: DamType.LOCAL,
    fileName: file.name,
    file,
    fileSize: file.size,
    ...facts,
  });
  void addPoster(id, file);
  void noteAudioTracks(id, file);
  return id;
}

async function addPoster(id: string, file: UploadFile): Promise<void> {
  const thumbnailUrl = (await extractPoster(file))?.dataUrl;
  if (thumbnailUrl) uploadQueue.updateItem(id, { thumbnailUrl });
}

/** Returns the files with their items' ids, also those that an earlier press has added. */
function addFilesToQueue(
  files: readonly UploadFile[],
  localFilePath?: string,
  isDeferred = false,
  addedAt = Date.now(),
): { id: string; file: UploadFile }[] {
  return files.map((file) => {
    const queued = sharedStore
      .get(uploadQueueAtom)
      .find((item) => item.file === file && item.status !== "failed");
    if (queued) return { id: queued.id, file };
    const id = appendFile(file, {
      localFilePath,
      addedAt,
      ...(isDeferred && { uploadDeferred: true }),
      // What is picked during a presentation is wanted now.
      pressedAt: sharedStore.get(isSendingAtom) ? addedAt : undefined,
    });
    return { id, file };
  });
}

/**
 * What makes a stored file playable. The copy of a cloud file that lies in storage doesn't wait for one in a channel, nor
 * for a preparation that has failed.
 */
export const findUploadOf = (
  queue: readonly UploadQueueItem[],
  assetId: string | undefined,
): UploadQueueItem | undefined =>
  queue.find(
    (item) =>
      isSameStorageKey(assetId, item.id) &&
      !(item.source !== DamType.LOCAL && (item.useMediaPackage || item.status === "failed")),
  );

/** Why a file was not prepared, with its name: several may be under way. To be read before the file is removed. */
export function preparationErrorText(assetId: string, reason?: string | null): string {
  const item = sharedStore.get(uploadQueueAtom).find(({ id }) => isSameStorageKey(id, assetId));
  return [reason, item?.fileName].filter(Boolean).join("\n");
}

/** Something of it is at the service, or is being prepared there. */
export const isUnderWay = ({ status, progress }: UploadQueueItem): boolean =>
  status === "uploading" || status === "processing" || (status === "queued" && progress > 0);

/** Whether the service knows of it: it is told of a film before the first segment is there. */
export const isKnownToService = (item: UploadQueueItem): boolean =>
  isUnderWay(item) || sharedStore.get(currentUploadAtom)?.id === item.id;

/** By name alone, the service would also cancel another window's upload of a file that is called the same. */
export const unfinishedAtService = () =>
  sharedStore
    .get(uploadQueueAtom)
    .filter((item) => item.source === DamType.LOCAL && isKnownToService(item))
    .map((item) => ({ s3Key: item.id, fileName: item.fileName }));

/** Aborted on sign-out, so that no retry runs in the next user's session. */
let signedIn = new AbortController();

// The next person must not see these files. An upload that ends here would keep its file from being added again for a while.
provideSignOutCleaner("uploadQueue", () => {
  signedIn.abort();
  signedIn = new AbortController();
  void sendLastRemovals(unfinishedAtService());
  sharedStore.set(uploadQueueAtom, []);
  for (const id of sharedStore.get(progressiveSessionsAtom).keys())
    sharedStore.set(removeProgressiveSessionAtom, id);
  sharedStore.set(spriteUrlsAtom, new Map());
});

/**
 * Takes a local file off the page's lists at once, which ends its upload, and off the service as soon as that answers.
 * Resolves with false if the person has signed out meanwhile. Never fails.
 */
async function discardUpload(item: UploadQueueItem): Promise<boolean> {
  const { id: s3Key, fileName } = item;
  removeItems(hasId(s3Key));
  if (item.uploadDeferred) return true;
  const { signal } = signedIn;
  const film = { s3Key, fileName };
  // A file that was playable is listed at the service, and would come back with the next fetch.
  const isListed = isUnderWay(item) || item.status !== "queued";
  beginRemoval(film);
  try {
    await retryInBackground(() => requestRemoval(film, isListed), signal);
  } catch (error) {
    if (!signal.aborted) console.warn("[UploadQueue] cancelUpload failed:", error);
  }
  endRemoval(s3Key);
  return !signal.aborted;
}

/** Uploads a film from its start, under another key: the service keeps the plan and the segments of the former one. */
function beginAnew(item: UploadQueueItem): void {
  const { file, localFilePath, addedAt, pressedAt } = item;
  if (!file) return;
  // First the new one: the permission to read a file ends with its last upload.
  appendFile(file, { localFilePath, addedAt, pressedAt, takesOver: true });
  void discardUpload(item);
}

/** The operations on the upload queue, for components and plain functions alike. */
export const uploadQueue = {
  /** Returns the new item's id. */
  addToQueue: (item: NewItem): string => append(item),
  addFilesToQueue,
  discardUpload,
  beginAnew,
  getItemById: (id: string) => sharedStore.get(uploadQueueAtom).find(hasId(id)) ?? null,
  updateItem,
  tell,
  /** Somebody wants this film: it uploads now. */
  press: (id: string) => tell(id, { type: "pressed", at: Date.now() }),
  updateItemByAssetId,
  removeFromQueue: (id: string) => removeItems(hasId(id)),
  removeFromQueueByS3Key: (key: string) => removeItems(hasKey(key)),
  clearCompleted: () => removeItems(({ status }) => status === "completed"),
  clearQueue: () => removeItems(() => true),
  registerAbortCallback: (callback: (() => void) | null) =>
    sharedStore.set(uploadAbortCallbackAtom, { callback }),
  /** Drops the film that uploads now, with what is stored of it: ask first. */
  abortCurrentUpload: () => sharedStore.get(uploadAbortCallbackAtom).callback?.(),

  setSpriteUrls: (id: string, urls: SpriteUrls) =>
    sharedStore.set(spriteUrlsAtom, (all) => new Map(all).set(id, urls)),

  // The history is derived: its rows are changed in the queue. What the service lists can only be taken off.
  upsertFileUploadFile,
  updateFileUploadFile: updateItem,
  updateFileUploadFileByAssetId: updateItemByAssetId,
  removeFileUploadFile,
  removeFileUploadFileByS3Key: removeFileUploadFile,
} as const;

/** Re-renders with every progress step. A component that only acts on the queue uses `uploadQueue`. */
export function useUploadQueue() {
  return {
    queue: useAtomValue(uploadQueueAtom),
    activeQueue: useAtomValue(activeUploadsAtom),
    currentUpload: useAtomValue(currentUploadAtom),
    queuedItems: useAtomValue(queuedUploadsAtom),
    completedItems: useAtomValue(completedUploadsAtom),
    isProcessing: useAtomValue(hasActiveUploadAtom),
    activeCount: useAtomValue(pendingUploadCountAtom),
    fileUploadFiles: useAtomValue(uploadHistoryAtom),
    ...uploadQueue,
  };
}
