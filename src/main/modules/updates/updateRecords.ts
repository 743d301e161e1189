import { rmSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "../core/logging";
import { readJsonFile, writeJsonFile } from "./jsonFile";

const log = createLogger("AutoUpdater");

export interface UpdatePreferences {
  automaticBackground: boolean;
}

interface PendingUpdateRecord {
  updateReadyToInstall?: boolean;
  pendingUpdateVersion?: string;
  downloadedAt?: string;
}

/** What the updater remembers across restarts. A file that can't be written loses only that. */
export class UpdateRecords {
  private readonly preferencesFile: string;
  private readonly pendingFile: string;
  private updatePreferences: UpdatePreferences = { automaticBackground: false };
  private pending: { version: string; isOwn: boolean } | null = null;

  constructor(userData: string) {
    this.preferencesFile = join(userData, "update-preferences.json");
    this.pendingFile = join(userData, "pending-update.json");
    this.takePendingRecord();
    try {
      // Keys of a newer version survive a rollback.
      this.updatePreferences = {
        ...this.updatePreferences,
        ...(readJsonFile(this.preferencesFile) as object),
      };
    } catch (error) {
      log.error("Error loading preferences:", error);
    }
  }

  getUpdatePreferences(): UpdatePreferences {
    return this.updatePreferences;
  }

  setUpdatePreferences(preferences: Partial<UpdatePreferences>): void {
    this.updatePreferences = { ...this.updatePreferences, ...preferences };
    try {
      writeJsonFile(this.preferencesFile, this.updatePreferences);
    } catch (error) {
      log.error("Error saving preferences:", error);
    }
  }

  /** The version that is downloaded and ready to install. */
  get pendingUpdateVersion(): string | null {
    return this.pending?.version ?? null;
  }

  /** The same, if this process has downloaded it: only then does its update client know the file. */
  get ownPendingVersion(): string | null {
    return this.pending?.isOwn ? this.pending.version : null;
  }

  setPendingUpdate(version: string): void {
    this.pending = { version, isOwn: true };
    try {
      writeJsonFile(this.pendingFile, {
        updateReadyToInstall: true,
        pendingUpdateVersion: version,
        downloadedAt: new Date().toISOString(),
      } satisfies PendingUpdateRecord);
    } catch (error) {
      log.error("Error saving pending update info:", error);
    }
  }

  clearPendingUpdate(): void {
    this.pending = null;
    this.removePendingFile();
  }

  private takePendingRecord(): void {
    try {
      const record = readJsonFile(this.pendingFile) as PendingUpdateRecord | undefined;
      if (record?.updateReadyToInstall !== true) return;
      const version = record.pendingUpdateVersion;
      if (version) this.pending = { version, isOwn: false };
      this.removePendingFile();
    } catch (error) {
      log.error("Error loading pending update info:", error);
    }
  }

  private removePendingFile(): void {
    try {
      rmSync(this.pendingFile, { force: true });
    } catch (error) {
      log.error("Error clearing pending update file:", error);
    }
  }
}
