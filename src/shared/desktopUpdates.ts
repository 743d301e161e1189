/** What the update feed says about a version; other fields pass through unread. */
export interface UpdateInfo {
  version?: string;
  files?: { url: string; size?: number }[];
  [field: string]: unknown;
}

export interface UpdateDownloadProgress {
  bytesPerSecond?: number;
  percent?: number;
  transferred?: number;
  total?: number;
}

export interface UpdateStall {
  reason: string;
  secondsSinceStart: number;
  lastProgress?: UpdateDownloadProgress | null;
  version?: string | null;
}

export interface RollbackProgress {
  stage: string;
  progress: number;
  message: string;
}

export interface VersionEntry {
  version: string;
  downloadUrl: string | null;
  backupPath: string | null;
  /** ISO time. */
  installedAt: string;
}

export interface VersionInfo {
  current: string;
  previous: VersionEntry | null;
  allPrevious: VersionEntry[];
  /** The newest version that the user has gone back from; missing in older apps. Nobody is led there again unasked. */
  rolledBackFrom?: string | null;
  availableBackups: { version: string; installedAt: string; path: string }[];
}

export const CHECK_FAILED_NOTICE = {
  title: "Update Check Failed",
  message: "Unable to check for updates. Please try again later.",
};

export const STALL_ERROR_MESSAGE = "Update appears to be stalled. Click Try again to clear cache and retry.";

/** Only an error's text crosses the bridge, so that is what tells a cancelled download from a failed one. */
export const isCancellation = (message: string): boolean => /cancelled|Cancelled|canceled/.test(message);

/** After a rollback the history still lists the running version, and going back to that would do nothing. */
export function rollbackTarget({
  current,
  allPrevious,
}: Pick<VersionInfo, "current" | "allPrevious">): VersionEntry | null {
  return allPrevious.find(({ version }) => version !== current) ?? null;
}
