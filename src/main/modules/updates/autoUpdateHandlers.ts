import { app, autoUpdater as systemUpdater } from "electron";
import { autoUpdater } from "electron-updater";
import { getAppCacheDir } from "electron-updater/out/AppAdapter";
import type { UpdateInfo } from "../../../shared/desktopUpdates";
import { ROOT_DIR } from "../core/app";
import { crashReporter } from "../core/crashReporter";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { sendToMainWindow, usableMainWindow } from "../core/sendToMainWindow";
import { handleRequests } from "../ipc/bridgeHandlers";
import { initializeMenu } from "../services/menuBuilder";
import { answerProxyOfUpdates } from "../windows/proxySignIn";
import { UpdateFailureLogger } from "./updateFailureLogger";
import { NO_UPDATE_FEED_MESSAGE, readUpdateFeed } from "./updateFeed";
import { UpdateRecords } from "./updateRecords";
import { Updater } from "./updater";
import { sweepStaleCache } from "./updaterCache";
import { versionTracker } from "./versionManager";

const log = createLogger("AutoUpdater");

const FIRST_CHECK_DELAY_MS = 5_000;

let updater: Updater | undefined;

export function checkForUpdates(): Promise<UpdateInfo | null> {
  return updater?.checkForUpdates() ?? Promise.reject(new Error(NO_UPDATE_FEED_MESSAGE));
}

/**
 * Starts the updater of a packaged build. Its requests and menu items exist also without a feed, so that they
 * fail with the reason.
 */
export function initializeAutoUpdateHandlers(): void {
  const userData = app.getPath("userData");
  const folders = { appName: app.getName(), cache: getAppCacheDir(), userData, temp: app.getPath("temp") };
  const records = new UpdateRecords(userData);
  const failures = new UpdateFailureLogger({
    version: app.getVersion(),
    isPackaged: app.isPackaged,
    userData,
  });
  const feed = readUpdateFeed(ROOT_DIR);
  sweepStaleCache(folders, records.pendingUpdateVersion !== null);
  autoUpdater.on("login", (proxy, respond) => void answerProxyOfUpdates(proxy, respond as () => void));
  updater = new Updater({
    client: autoUpdater,
    systemUpdater,
    feed,
    platform: process.platform,
    runningVersion: app.getVersion(),
    folders,
    records,
    failures,
    send: sendToMainWindow,
    hasWindow: () => usableMainWindow() !== null,
    backUpRunningVersion: () => versionTracker().backUpRunningVersion(),
    rolledBackFrom: () => versionTracker().rolledBackFrom,
  });
  registerUpdateRequests(updater, records, failures);
  buildMenu(records);
  if (!feed) return;
  setTimeout(() => {
    checkForUpdates().then(
      (info) => log.info("First update check done, the feed has", info?.version),
      (error) => log.error("Auto-update check failed:", error),
    );
  }, FIRST_CHECK_DELAY_MS);
}

function buildMenu(records: UpdateRecords): void {
  initializeMenu({
    checkForUpdates,
    getPreviousVersion: () => versionTracker().getPreviousVersion(),
    automaticBackground: records.getUpdatePreferences().automaticBackground,
    setAutomaticBackground: (automaticBackground) => records.setUpdatePreferences({ automaticBackground }),
  });
}

function registerUpdateRequests(updater: Updater, records: UpdateRecords, failures: UpdateFailureLogger) {
  const asText = (value: unknown) => (typeof value === "string" ? value : "");
  return handleRequests({
    downloadUpdate: (_event, version) => updater.downloadUpdate(asText(version)),
    downloadSpecificVersion: (_event, version) => updater.downloadSpecificVersion(asText(version)),
    installUpdate: async () => {
      await updater.installUpdate();
      return { success: true };
    },
    clearUpdateCacheAndRetry: () => updater.clearCache(),
    cancelUpdateDownload: () => {
      try {
        updater.cancelDownload();
        return { success: true };
      } catch (error) {
        log.error("Failed to cancel download:", error);
        return { success: false, error: errorText(error) };
      }
    },
    reportUpdateError: (_event, id) => reportUpdateError(failures, asText(id)),
    getAutomaticBackgroundUpdates: () => records.getUpdatePreferences().automaticBackground,
    setAutomaticBackgroundUpdates: (_event, enabled) => {
      records.setUpdatePreferences({ automaticBackground: enabled === true });
      // The menu's checkbox shows the same preference.
      buildMenu(records);
      return { success: true };
    },
  });
}

/** The requests that only a packaged build answers. */
export type UpdateRequest = keyof ReturnType<typeof registerUpdateRequests>;

/** The only way that an update failure reaches crash reports: the user asks for it. */
function reportUpdateError(failures: UpdateFailureLogger, id: string): { success: boolean; message: string } {
  if (!id) return { success: false, message: "Error ID is required" };
  const entry = failures.getAllErrors().find((candidate) => candidate.id === id);
  if (!entry) {
    log.warn("Error not found in logs:", id);
    return { success: false, message: "Error details not found" };
  }
  const reporter = crashReporter();
  if (!reporter) return { success: false, message: "Error reporting not configured" };
  try {
    const { type, error, systemInfo, updateInfo, timestamp } = entry;
    reporter.withScope((scope) => {
      scope.setLevel("error");
      scope.setTags({
        errorType: type,
        errorId: id,
        targetVersion: updateInfo.targetVersion,
        currentVersion: updateInfo.currentVersion,
      });
      scope.setExtras({
        errorDetails: error,
        systemInfo,
        updateInfo,
        timestamp,
        recentUpdateErrors: failures.getRecentErrors(3),
      });
      reporter.captureException(new Error(`Update Error: ${error.message}`));
    });
    return { success: true, message: "Error reported successfully" };
  } catch (error) {
    log.error("Failed to report error:", error);
    return { success: false, message: errorText(error) };
  }
}
