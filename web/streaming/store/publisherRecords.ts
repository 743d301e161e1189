import { browserStorage, tabStorage } from "../../platform/browserStorage";
import type { SelectedDamFile } from "./selectedSource";

/** A value that outlives the page, so that the next page can clean up after this one. */
function record(key: string) {
  return {
    read: () => browserStorage.read(key),
    write: (text: string | null) => browserStorage.write(key, text),
  };
}

/** The room whose seat is being given back and not known to be free yet. */
export const pendingStopRecord = record("publisher-stop-pending");
/** URL of the gateway that the presentation goes to. */
export const serverUrlRecord = record("publisher-server-url");
/** The protections that were switched on when the presentation started, separated by commas. */
export const startProtectionRecord = record("publisher-start-protection");

const BUFFERED_SOURCE_KEY = "publisher-buffered-source";

export type BufferedSource = Pick<SelectedDamFile, "assetId" | "damType"> &
  Partial<Pick<SelectedDamFile, "name">>;

/** The buffered file that this tab presents. It goes on after a reload, but not after the tab has closed. */
export function getStoredBufferedSource(): BufferedSource | null {
  try {
    const { assetId, damType, name } = JSON.parse(tabStorage.read(BUFFERED_SOURCE_KEY) ?? "");
    const isWhole = typeof assetId === "string" && typeof damType === "string";
    return isWhole ? ({ assetId, damType, name: String(name ?? "") } as BufferedSource) : null;
  } catch {
    return null;
  }
}

/** What this tab called the file before a reload: the service's list of streams doesn't name it. */
export function getStoredFileName(assetId: string): string {
  const stored = getStoredBufferedSource();
  return (stored?.assetId === assetId && stored.name) || "";
}

export function storeBufferedSource(source: BufferedSource | null): void {
  tabStorage.write(BUFFERED_SOURCE_KEY, source && JSON.stringify(source, ["assetId", "damType", "name"]));
}
