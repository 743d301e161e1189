import { join } from "node:path";
import { compareSemver } from "../../../shared/compareSemver";
import { rollbackTarget, type VersionEntry, type VersionInfo } from "../../../shared/desktopUpdates";
import type { AppFacts } from "../core/appConfig";
import { createLogger } from "../core/logging";
import type { ArchiveBackupManager } from "./archiveBackupManager";
import { readJsonFile, writeJsonFile } from "./jsonFile";

const log = createLogger("VersionManager");

const MAX_VERSIONS_TO_KEEP = 3;
const MAX_BACKUPS_LISTED = 5;

interface VersionHistory {
  current: VersionEntry | null;
  /** Newest first. */
  previous: VersionEntry[];
  /** The newest version that was rolled back from, until a newer one is installed. */
  rolledBackFrom: string | null;
  /** When each version was last installed. */
  installedAt: Record<string, string>;
}

const emptyHistory = (): VersionHistory => ({
  current: null,
  previous: [],
  rolledBackFrom: null,
  installedAt: {},
});

const VERSION_HISTORY_FILE = "version-history.json";

/** Returns 1 when the first is the newer one, -1 when it is the older one, and 0 when they are equal. */
export const compareVersions = (first: string, second: string): number =>
  Math.sign(compareSemver(first, second));

const newerOf = (one: string | null, other: string | null) =>
  one && other && compareVersions(one, other) > 0 ? one : (other ?? one);

/** Which versions were installed on this machine, and where their backups are. */
export class VersionTracker {
  private readonly file: string;
  private history: VersionHistory;

  constructor(
    private readonly app: Pick<AppFacts, "version" | "userData">,
    private readonly backups: Pick<ArchiveBackupManager, "createBackup" | "getAvailableBackups">,
  ) {
    this.file = join(app.userData, VERSION_HISTORY_FILE);
    this.history = this.loadHistory();
  }

  /** Records an update or a rollback that happened since the last start. */
  async reconcile(): Promise<void> {
    const { version } = this.app;
    const recorded = this.getCurrentVersion();
    log.info("Current app version:", version);
    log.info("Recorded version:", recorded?.version ?? null);
    if (recorded?.version === version) return;
    log.info("Version mismatch detected, app has been updated");
    this.recordVersion(version);
    await this.syncBackupPaths().catch((error) => log.error("Error syncing backup paths:", error));
  }

  get rolledBackFrom(): string | null {
    return this.history.rolledBackFrom;
  }

  getPreviousVersion(): VersionEntry | null {
    return rollbackTarget({ current: this.app.version, allPrevious: this.getAllPreviousVersions() });
  }

  /** Newest first. */
  getAllPreviousVersions(): VersionEntry[] {
    return this.history.previous;
  }

  getCurrentVersion(): VersionEntry | null {
    return this.history.current;
  }

  /** @public */
  getVersionDownloadUrl(version: string): string | null {
    const entries = [this.history.current, ...this.history.previous];
    return entries.find((entry) => entry?.version === version)?.downloadUrl ?? null;
  }

  /** The record itself: after a change in place, pass it to `updateHistory`. @public */
  getHistory(): VersionHistory {
    return this.history;
  }

  updateHistory(history: VersionHistory): void {
    this.history = history;
    this.saveHistory();
  }

  /** @public */
  clearHistory(): void {
    this.updateHistory(emptyHistory());
  }

  /** Whether this machine has had another version. @public */
  hasUpdateOccurred(): boolean {
    return this.history.previous.length > 0;
  }

  async handleGetVersionInfo(): Promise<VersionInfo> {
    const backups = await this.backups.getAvailableBackups();
    const previous = this.getAllPreviousVersions();
    const availableBackups = previous.flatMap(({ version, installedAt }) => {
      const backup = backups.find((candidate) => candidate.version === version);
      return backup
        ? [{ version, installedAt: installedAt || backup.timestamp, path: backup.archivePath }]
        : [];
    });
    return {
      current: this.getCurrentVersion()?.version ?? this.app.version,
      previous: previous[0] ?? null,
      allPrevious: previous,
      rolledBackFrom: this.rolledBackFrom,
      availableBackups: availableBackups.slice(0, MAX_BACKUPS_LISTED),
    };
  }

  /** Returns false when no backup could be made. */
  async backUpRunningVersion(): Promise<boolean> {
    const path = await this.backups.createBackup(this.app.version);
    if (!path) {
      log.warn("Failed to create backup, proceeding without backup");
      return false;
    }
    if (this.history.current?.version === this.app.version) {
      this.history.current.backupPath = path;
      this.saveHistory();
    }
    return true;
  }

  recordVersion(version: string, downloadUrl: string | null = null, backupPath: string | null = null): void {
    const { current, previous } = this.history;
    if (current?.version === version) return;
    // A version that was rolled back from is not one to go back to.
    if (current && compareVersions(version, current.version) >= 0) {
      this.history.previous = [current, ...previous].slice(0, MAX_VERSIONS_TO_KEEP);
    }
    const left = newerOf(this.history.rolledBackFrom, current?.version ?? null);
    this.history.rolledBackFrom = left && compareVersions(left, version) > 0 ? left : null;
    const installedAt = new Date().toISOString();
    this.history.current = { version, downloadUrl, backupPath, installedAt };
    this.history.installedAt[version] = installedAt;
    this.saveHistory();
  }

  private async syncBackupPaths(): Promise<void> {
    const backups = await this.backups.getAvailableBackups();
    let hasChanged = false;
    for (const entry of [this.history.current, ...this.history.previous]) {
      const backup = backups.find(({ version }) => version === entry?.version);
      if (!entry || entry.backupPath || !backup) continue;
      entry.backupPath = backup.archivePath;
      hasChanged = true;
    }
    if (!hasChanged) return;
    this.saveHistory();
    log.info("Version history synced with backup directory");
  }

  loadHistory(): VersionHistory {
    try {
      return { ...emptyHistory(), ...(readJsonFile(this.file) as Partial<VersionHistory> | undefined) };
    } catch (error) {
      log.error("Error loading version history:", error);
      return emptyHistory();
    }
  }

  saveHistory(): void {
    try {
      writeJsonFile(this.file, this.history);
    } catch (error) {
      log.error("Error saving version history:", error);
    }
  }
}
