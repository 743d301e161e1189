import { app } from "electron";
import { createLogger } from "../core/logging";
import { ArchiveBackupManager } from "./archiveBackupManager";
import { VersionTracker } from "./versionTracker";

const log = createLogger("VersionManager");

export const archiveBackupManager = new ArchiveBackupManager({
  home: app.getPath("home"),
  exePath: app.getPath("exe"),
  platform: process.platform,
});
let tracker: VersionTracker | undefined;

/** Made at first use, not at import: on Windows the user-data folder moves while the app starts. */
export function versionTracker(): VersionTracker {
  tracker ??= new VersionTracker(
    { version: app.getVersion(), userData: app.getPath("userData") },
    archiveBackupManager,
  );
  return tracker;
}

export function initializeVersionManager(): void {
  void versionTracker().reconcile();
  log.info("Version manager initialized");
}
