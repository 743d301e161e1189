import { randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { cpus, freemem, release, totalmem } from "node:os";
import { join } from "node:path";
import type { UpdateDownloadProgress, UpdateInfo } from "../../../shared/desktopUpdates";
import type { AppFacts } from "../core/appConfig";
import { createLogger } from "../core/logging";
import type { DownloadStall } from "./downloadWatchdog";
import { readJsonFile, writeJsonFile } from "./jsonFile";

const log = createLogger("UpdateFailureLogger");

type FailureType =
  `UPDATE_${"CHECK" | "DOWNLOAD" | "INSTALL" | "VERIFICATION" | "NETWORK" | "PERMISSION" | "STALL"}_ERROR`;

interface FailureData {
  message: string;
  statusCode?: number;
  targetVersion?: string;
  updateUrl?: string;
  [detail: string]: unknown;
}

export interface UpdateFailureEntry {
  id: string;
  timestamp: string;
  type: FailureType;
  error: FailureData & { httpStatusCode?: number };
  systemInfo: Record<string, unknown>;
  updateInfo: { currentVersion: string; targetVersion: string | null; updateUrl: string | null };
}

interface UpdateFailureSummary {
  totalErrors: number;
  errorTypes: Partial<Record<FailureType, number>>;
  /** The newest. */
  lastError: UpdateFailureEntry | null;
  systemInfo: Record<string, unknown>;
}

function describe(error: unknown, fallback: string): FailureData {
  const { message, code, stack } = (error ?? {}) as Partial<NodeJS.ErrnoException>;
  return { message: message || fallback, code, stack };
}

/** The latest update failures, newest first, with enough about the machine to diagnose them later. */
export class UpdateFailureLogger {
  private readonly maxErrors = 50;
  private readonly file: string;
  private errors: UpdateFailureEntry[] = [];

  constructor(private readonly app: AppFacts) {
    this.file = join(app.userData, "update-errors.json");
    try {
      const stored = readJsonFile(this.file);
      if (Array.isArray(stored)) this.errors = stored;
    } catch (error) {
      log.error("Failed to load errors:", error);
    }
  }

  logCheckError(error: unknown): UpdateFailureEntry {
    return this.logError("UPDATE_CHECK_ERROR", describe(error, "Failed to check for updates"));
  }

  logDownloadError(error: unknown, progress?: UpdateDownloadProgress | null): UpdateFailureEntry {
    return this.logError("UPDATE_DOWNLOAD_ERROR", {
      ...describe(error, "Failed to download update"),
      bytesDownloaded: progress?.transferred,
      totalBytes: progress?.total,
      percentComplete: progress?.percent,
    });
  }

  logInstallError(error: unknown, info: UpdateInfo): UpdateFailureEntry {
    return this.logError("UPDATE_INSTALL_ERROR", {
      ...describe(error, "Failed to install update"),
      targetVersion: info.version,
      updateUrl: info.files?.[0]?.url,
    });
  }

  logVerificationError(error: unknown, info?: UpdateInfo): UpdateFailureEntry {
    return this.logError("UPDATE_VERIFICATION_ERROR", {
      ...describe(error, "Update verification failed"),
      targetVersion: info?.version,
      sha512: info?.sha512,
      expectedSize: info?.files?.[0]?.size,
    });
  }

  logNetworkError(error: Error & { statusCode?: number }, url?: string): UpdateFailureEntry {
    return this.logError("UPDATE_NETWORK_ERROR", {
      ...describe(error, "Network error during update"),
      statusCode: error.statusCode,
      url,
    });
  }

  logPermissionError(error: unknown, path: string): UpdateFailureEntry {
    return this.logError("UPDATE_PERMISSION_ERROR", {
      ...describe(error, "Permission denied during update"),
      path,
    });
  }

  logStallError(stall: DownloadStall & { version?: string; url?: string }): UpdateFailureEntry {
    const { reason, secondsSinceStart, lastProgress, version, url } = stall;
    return this.logError("UPDATE_STALL_ERROR", {
      message: `Update download stalled (${reason})`,
      reason,
      secondsSinceStart,
      lastTransferredBytes: lastProgress?.transferred,
      lastTotalBytes: lastProgress?.total,
      lastPercent: lastProgress?.percent,
      targetVersion: version,
      updateUrl: url,
    });
  }

  getAllErrors(): readonly UpdateFailureEntry[] {
    return this.errors;
  }

  getRecentErrors(count = 10): UpdateFailureEntry[] {
    return this.errors.slice(0, count);
  }

  /** @public */
  clearErrors(): void {
    this.errors = [];
    this.saveErrors();
  }

  /** @public */
  getErrorSummary(): UpdateFailureSummary {
    const errorTypes: UpdateFailureSummary["errorTypes"] = {};
    for (const { type } of this.errors) errorTypes[type] = (errorTypes[type] ?? 0) + 1;
    return {
      totalErrors: this.errors.length,
      errorTypes,
      lastError: this.errors[0] ?? null,
      systemInfo: this.systemInfo(),
    };
  }

  /** @public */
  getLogFilePath(): string {
    return this.file;
  }

  /** @public */
  getLogFileContent(): string | null {
    try {
      return existsSync(this.file) ? readFileSync(this.file, "utf8") : null;
    } catch (error) {
      log.error("Failed to read log file:", error);
      return null;
    }
  }

  /** Never throws: an entry that can't be saved stays reportable for this run. */
  logError(type: FailureType, data: FailureData): UpdateFailureEntry {
    const entry: UpdateFailureEntry = {
      id: randomUUID(),
      timestamp: new Date().toISOString(),
      type,
      error: { httpStatusCode: data.statusCode, ...data },
      systemInfo: this.systemInfo(),
      updateInfo: {
        currentVersion: this.app.version,
        targetVersion: data.targetVersion ?? null,
        updateUrl: data.updateUrl ?? null,
      },
    };
    this.errors = [entry, ...this.errors].slice(0, this.maxErrors);
    this.saveErrors();
    log.error(type, entry);
    return entry;
  }

  private saveErrors(): void {
    try {
      writeJsonFile(this.file, this.errors);
    } catch (error) {
      log.error("Failed to save errors:", error);
    }
  }

  private systemInfo(): Record<string, unknown> {
    return {
      platform: process.platform,
      arch: process.arch,
      osVersion: release(),
      appVersion: this.app.version,
      shellVersion: process.versions.electron,
      nodeVersion: process.versions.node,
      totalMemory: totalmem(),
      freeMemory: freemem(),
      cpuModel: cpus()[0]?.model ?? "Unknown",
      isPackaged: this.app.isPackaged,
    };
  }
}
