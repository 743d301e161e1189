import { browserStorage, type PageStorage, tabStorage } from "../../platform/browserStorage";
import type { SelectedDamFile } from "../../stores/selectedSource";
import { type DamType, WATERMARK_KEY } from "../../stores/vocabulary";

/** A value that outlives the page, so that the next page can clean up after this one. */
function record(key: string, storage = browserStorage) {
  return {
    read: () => storage.read(key),
    write: (text: string | null) => storage.write(key, text),
  };
}

export const PUBLISHER_STOP_PENDING_KEY = "publisher-stop-pending";

/** The room whose seat is being given back and not known to be free yet. */
export const getPendingPublisherStop = (storage: PageStorage = browserStorage): string | null =>
  storage.read(PUBLISHER_STOP_PENDING_KEY);

/** Returns whether this call has marked it. */
export function markPublisherStopPending(roomId: string): boolean {
  if (getPendingPublisherStop() === roomId) return false;
  browserStorage.write(PUBLISHER_STOP_PENDING_KEY, roomId);
  return getPendingPublisherStop() === roomId;
}

export const clearPublisherStopPending = (): void => browserStorage.write(PUBLISHER_STOP_PENDING_KEY, null);

/** URL of the gateway that the presentation goes to. */
export const serverUrlRecord = record("publisher-server-url");
/** The protections that the presentation started with, separated by commas. */
export const startProtectionRecord = record("publisher-start-protection", tabStorage);
/** The text watermark as viewers of the last presentation were told of it. In a client, that can go on in another tab. */
export const watermarkRecord = record(WATERMARK_KEY);

const BUFFERED_SOURCE_KEY = "publisher-buffered-source";
const STORED_FIELDS = ["assetId", "damType", "name", "sourceDamType", "sourceAssetId", "createdAt"];

export type BufferedSource = Pick<SelectedDamFile, "assetId" | "damType"> &
  Partial<Pick<SelectedDamFile, "name" | "sourceDamType" | "sourceAssetId" | "createdAt">>;

/** The buffered file that this tab presents. It goes on after a reload, but not after the tab has closed. */
export function getStoredBufferedSource(storage: PageStorage = tabStorage): BufferedSource | null {
  try {
    const source = JSON.parse(storage.read(BUFFERED_SOURCE_KEY) ?? "");
    return typeof source.assetId === "string" && typeof source.damType === "string" ? source : null;
  } catch {
    return null;
  }
}

/** Adds what this tab knew of the file before a reload: the service's list of streams has no name, origin or date. */
export function restoreFile(assetId: string, damType: DamType): SelectedDamFile {
  const stored = getStoredBufferedSource();
  return { name: "", ...(stored?.assetId === assetId && stored), assetId, damType };
}

export function storeBufferedSource(source: BufferedSource | null): void {
  tabStorage.write(BUFFERED_SOURCE_KEY, source && JSON.stringify(source, STORED_FIELDS));
}
