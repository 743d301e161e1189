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
  availableBackups: { version: string; installedAt: string; path: string }[];
}
