import type { LocalFileRecord } from "../../../api/damApi";
import { streamNameFromFile } from "../../../lib/fileNames";
import { retryInBackground } from "../../../lib/retry";
import { noteAudioTracks } from "../../../media/audioTracks";
import { extractPoster } from "../../../media/thumbnails/poster";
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
  type UploadFacts,
  type UploadFile,
  type UploadQueueItem,
  uploadHistoryAtom,
  uploadOutageAtom,
  uploadQueueAtom,
  upsertUploadHistoryAtom,
  upsertUploadItemAtom,
} from "../../../stores/uploadQueueState";
import { nextUpload, type UploadEvent } from "../../../stores/uploadRules";
import { DamType } from "../../../stores/vocabulary";
import { beginRemoval, endRemoval, requestRemoval, sendLastRemovals } from "./unsentRemovals";

const HISTORY_FIELDS = [
  "s3Key",
  "thumbnailUrl",
  "vttUrl",
  "duration",
  "fileSize",
  "localFilePath",
  "preparedAt",
] as const satisfies (keyof UploadFacts)[];

type ItemPatch = Partial<UploadQueueItem>;
type EntryPatch = Partial<FileUploadEntry>;
type Match<Row> = (row: Row) => boolean;
type NewItem = Pick<UploadQueueItem, "source" | "fileName"> & ItemPatch;

/** Storage keys are compared by their stream names. A missing key equals nothing. */
export function isSameStorageKey(s3Key: string | null | undefined, key: string): boolean {
  return Boolean(s3Key) && streamNameFromFile(s3Key as string) === streamNameFromFile(key);
}

const hasId = (id: string) => (row: { id: string }) => row.id === id;
const itemHasKey = (key: string) => (item: UploadQueueItem) =>
  isSameStorageKey(item.s3Key, key) || item.providerAssetId === key;
const entryHasKey = (key: string) => (entry: FileUploadEntry) =>
  isSameStorageKey(entry.s3Key, key) || entry.id === key;

/** Both return the same list when nothing matches, so that nobody is notified. */
const patched = <Row>(rows: Row[], matches: Match<Row>, patch: Partial<Row>) =>
  rows.some(matches) ? rows.map((row) => (matches(row) ? { ...row, ...patch } : row)) : rows;
const without = <Row>(rows: Row[], matches: Match<Row>) =>
  rows.some(matches) ? rows.filter((row) => !matches(row)) : rows;

const removeItems = (matches: Match<UploadQueueItem>) =>
  sharedStore.set(uploadQueueAtom, (queue) => without(queue, matches));
const removeEntries = (matches: Match<FileUploadEntry>) =>
  sharedStore.set(uploadHistoryAtom, (rows) => without(rows, matches));
const patchEntries = (matches: Match<FileUploadEntry>, patch: EntryPatch) =>
  sharedStore.set(uploadHistoryAtom, (rows) => patched(rows, matches, patch));

function patchItems(items: Match<UploadQueueItem>, entries: Match<FileUploadEntry>, patch: ItemPatch): void {
  const fields = HISTORY_FIELDS.filter((field) => field in patch);
  if (fields.length > 0)
    patchEntries(entries, Object.fromEntries(fields.map((field) => [field, patch[field]])));
  sharedStore.set(uploadQueueAtom, (queue) => patched(queue, items, patch));
}

function tell(id: string, event: UploadEvent): void {
  if (event.type === "stored") sharedStore.set(uploadOutageAtom, null);
  sharedStore.set(uploadQueueAtom, (queue) =>
    queue.map((item) => (item.id === id ? nextUpload(item, event) : item)),
  );
}

function append(given: NewItem): string {
  const id = given.providerAssetId ?? crypto.randomUUID();
  const status = given.status ?? "queued";
  sharedStore.set(upsertUploadItemAtom, {
    ...given,
    id,
    status,
    progress: 0,
    s3Key: null,
    error: null,
    addedAt: given.addedAt ?? Date.now(),
  });
  return id;
}

async function addPoster(id: string, file: UploadFile): Promise<void> {
  const thumbnailUrl = (await extractPoster(file))?.dataUrl;
  if (!thumbnailUrl) return;
  if (uploadQueue.getItemById(id)?.thumbnailUrl) uploadQueue.updateFileUploadFile(id, { thumbnailUrl });
  else uploadQueue.updateItem(id, { thumbnailUrl });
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
    const id = append({
      source: DamType.LOCAL,
      fileName: file.name,
      file,
      fileSize: file.size,
      localFilePath,
      addedAt,
      ...(isDeferred && { uploadDeferred: true }),
      // What is picked during a presentation is wanted now.
      pressedAt: sharedStore.get(isSendingAtom) ? addedAt : undefined,
    });
    void addPoster(id, file);
    void noteAudioTracks(id, file);
    return { id, file };
  });
}

/** A page's own upload never learns its storage key, which is its id. */
export const assetIdOf = (item: Pick<UploadQueueItem, "id" | "s3Key" | "providerAssetId">): string =>
  item.s3Key ?? item.providerAssetId ?? item.id;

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
      isSameStorageKey(assetId, assetIdOf(item)) &&
      !(item.providerAssetId && (item.useMediaPackage || item.status === "failed")),
  );

/** Why a file was not prepared, with its name: several may be under way. To be read before the file is removed. */
export function preparationErrorText(assetId: string, reason?: string | null): string {
  const item = sharedStore.get(uploadQueueAtom).find((one) => isSameStorageKey(assetIdOf(one), assetId));
  const name = item?.fileName ?? sharedStore.get(uploadHistoryAtom).find(entryHasKey(assetId))?.name;
  return [name, reason].filter(Boolean).join(": ");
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
    .map((item) => ({ s3Key: assetIdOf(item), fileName: item.fileName }));

/** Aborted on sign-out, so that no retry runs in the next user's session. */
let signedIn = new AbortController();

// The next person must not see these files. An upload that ends here would keep its file from being added again for a while.
provideSignOutCleaner("uploadQueue", () => {
  signedIn.abort();
  signedIn = new AbortController();
  void sendLastRemovals(unfinishedAtService());
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(uploadHistoryAtom, []);
  sharedStore.set(spriteUrlsAtom, new Map());
});

/**
 * Takes a local file off the page's lists at once, which ends its upload, and off the service as soon as that answers.
 * Resolves with false if the person has signed out meanwhile. Never fails.
 */
async function discardUpload(item: UploadQueueItem): Promise<boolean> {
  const s3Key = assetIdOf(item);
  removeEntries(entryHasKey(s3Key));
  removeItems(hasId(item.id));
  if (item.uploadDeferred) return true;
  const { signal } = signedIn;
  const film = { s3Key, fileName: item.fileName };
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

/** Gives a file that the service holds its row in the history. */
function listStoredFile(file: LocalFileRecord, fallback: SpriteUrls = {}): void {
  sharedStore.set(upsertUploadHistoryAtom, {
    id: file.s3Key,
    name: file.name,
    source: DamType.LOCAL,
    addedAt: file.uploadedAt || Date.now(),
    preparedAt: file.uploadedAt,
    s3Key: file.s3Key,
    thumbnailUrl: file.thumbnailUrl ?? fallback.thumbnailUrl,
    vttUrl: file.vttUrl ?? fallback.vttUrl,
    duration: file.duration ?? undefined,
    fileSize: file.size ?? undefined,
    drmProtected: file.drmProtected,
    localFilePath: file.localFilePath ?? undefined,
  });
}

/** The operations on the upload queue and its history, for components and plain functions alike. */
export const uploadQueue = {
  /** Returns the new item's id. */
  addToQueue: (item: NewItem): string => append(item),
  addFilesToQueue,
  discardUpload,
  listStoredFile,
  getItemById: (id: string) => sharedStore.get(uploadQueueAtom).find(hasId(id)) ?? null,
  updateItem: (id: string, patch: ItemPatch) => patchItems(hasId(id), hasId(id), patch),
  tell,
  /** Somebody wants this film: it uploads now. */
  press: (id: string) => tell(id, { type: "pressed", at: Date.now() }),
  updateItemByAssetId: (key: string, patch: ItemPatch) =>
    patchItems(itemHasKey(key), entryHasKey(key), patch),
  removeFromQueue: (id: string) => removeItems(hasId(id)),
  removeFromQueueByS3Key: (key: string) => removeItems(itemHasKey(key)),
  clearCompleted: () => removeItems(({ status }) => status === "completed"),
  clearQueue: () => removeItems(() => true),

  setSpriteUrls: (id: string, urls: SpriteUrls) =>
    sharedStore.set(spriteUrlsAtom, (all) => new Map(all).set(id, urls)),

  upsertFileUploadFile: (entry: FileUploadEntry) => sharedStore.set(upsertUploadHistoryAtom, entry),
  updateFileUploadFile: (id: string, patch: EntryPatch) => patchEntries(hasId(id), patch),
  updateFileUploadFileByAssetId: (key: string, patch: EntryPatch) => patchEntries(entryHasKey(key), patch),
  removeFileUploadFile: (id: string) => removeEntries(hasId(id)),
  removeFileUploadFileByS3Key: (key: string) => removeEntries(entryHasKey(key)),
} as const;

/**
 * Re-renders with every progress step. A component that only acts on the queue uses `uploadQueue`.
 *
 * @public
 */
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
