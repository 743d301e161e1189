import { existsSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { schemeOf } from "../core/appConfig";
import { createLogger } from "../core/logging";

const log = createLogger("AutoUpdater");

/** What the packager writes into `app-update.yml`: the package's name, which follows the app's, and "-updater". */
export const updaterCacheName = (appName: string): string => `${schemeOf(appName)}-updater`;

const HOUR_MS = 3_600_000;
const STALE_AFTER_MS = 24 * HOUR_MS;

export interface AppFolders {
  appName: string;
  /** The operating system's per-user cache folder. */
  cache: string;
  userData: string;
  temp: string;
}

interface PendingFolderFacts {
  updateReadyToInstall: boolean;
  pendingDirExists: boolean;
  entryCount: number;
  oldestMtimeMs: number | null;
}

/** Where the update client keeps its downloads, with and without a cache name in `app-update.yml`. */
function pendingFolders({ cache, appName }: AppFolders): string[] {
  return [...new Set([updaterCacheName(appName), appName])].map((name) => join(cache, name, "pending"));
}

export function getUpdaterCachePaths(folders: AppFolders, platform: NodeJS.Platform): string[] {
  const { userData, temp, appName } = folders;
  const paths = [...pendingFolders(folders), join(userData, "pending"), join(userData, "pending-update")];
  if (platform === "win32") paths.push(join(temp, `${appName}-updater`));
  return [...new Set(paths)];
}

export function clearUpdaterCache(folders: AppFolders, platform: NodeJS.Platform): void {
  for (const path of getUpdaterCachePaths(folders, platform).filter((path) => existsSync(path))) {
    try {
      rmSync(path, { recursive: true, force: true });
      log.info(`Cleared cache at: ${path}`);
    } catch (error) {
      log.warn(`Failed to clear cache at ${path}:`, error);
    }
  }
}

function shouldSweepStaleCache(facts: PendingFolderFacts, now: number): boolean {
  const { updateReadyToInstall, pendingDirExists, entryCount, oldestMtimeMs } = facts;
  if (updateReadyToInstall || !pendingDirExists || entryCount === 0) return false;
  return oldestMtimeMs !== null && now - oldestMtimeMs > STALE_AFTER_MS;
}

function modifiedAt(path: string, now: number): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return now;
  }
}

/** Removes downloads that nobody installed for a day. Never throws. */
export function sweepStaleCache(folders: AppFolders, updateReadyToInstall: boolean): void {
  const now = Date.now();
  for (const folder of pendingFolders(folders)) {
    try {
      const pendingDirExists = existsSync(folder);
      const times = (pendingDirExists ? readdirSync(folder) : []).map((name) =>
        modifiedAt(join(folder, name), now),
      );
      const oldestMtimeMs = times.length > 0 ? Math.min(...times) : null;
      const facts = { updateReadyToInstall, pendingDirExists, entryCount: times.length, oldestMtimeMs };
      if (!shouldSweepStaleCache(facts, now)) continue;
      log.info(`Sweeping stale pending cache (age ${Math.round((now - (oldestMtimeMs ?? now)) / HOUR_MS)}h)`);
      rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      log.warn("Stale cache sweep failed:", error);
    }
  }
}
