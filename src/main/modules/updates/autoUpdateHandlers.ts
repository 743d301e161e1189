import { app, type BrowserWindow, autoUpdater as systemUpdater } from "electron";
import { autoUpdater } from "electron-updater";
import { getAppCacheDir } from "electron-updater/out/AppAdapter";
import type { UpdateInfo } from "../../../shared/desktopUpdates";
import { ROOT_DIR } from "../core/app";
import { crashReporter } from "../core/crashReporter";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { sendToMainWindow, usableMainWindow } from "../core/sendToMainWindow";
import { Windows } from "../core/state";
import { handleRequests } from "../ipc/bridgeHandlers";
import { initializeMenu } from "../services/menuBuilder";
import { answerProxyOfUpdates } from "../windows/proxySignIn";
import { UpdateFailureLogger } from "./updateFailureLogger";
import { NO_UPDATE_FEED_MESSAGE, readUpdateFeed } from "./updateFeed";
import { type UpdatePreferences, UpdateRecords } from "./updateRecords";
import { Updater } from "./updater";
import { sweepStaleCache } from "./updaterCache";
import { versionTracker } from "./versionManager";

const log = createLogger("AutoUpdater");

// This module is loaded late: on Windows the user-data folder moves while the app starts.
const userData = app.getPath("userData");
const records = new UpdateRecords(userData);
export const updateFailureLogger = new UpdateFailureLogger({
  version: app.getVersion(),
  isPackaged: app.isPackaged,
  userData,
});
let updater: Updater | undefined;

interface UpdaterOptions {
  mainWindow: BrowserWindow | null;
  /** Without it, no failure can be reported. */
  sentryDsn?: string;
}

export const getUpdatePreferences = (): UpdatePreferences => records.getUpdatePreferences();

export function setUpdatePreferences(preferences: Partial<UpdatePreferences>): void {
  records.setUpdatePreferences(preferences);
}

/** The window that hears of updates is the main window, which `mainWindow.ts` has set when it opened it. */
export function updateMainWindow(window: BrowserWindow): void {
  if (window !== Windows.getMainWindow()) Windows.setMainWindow(window);
}

export function checkForUpdates(): Promise<UpdateInfo | null> {
  return updater?.checkForUpdates() ?? Promise.reject(new Error(NO_UPDATE_FEED_MESSAGE));
}

/**
 * Starts the updater of a packaged build; returns whether it has a feed. Its requests and menu items exist also
 * without one, so that they fail with the reason.
 */
export function initializeAutoUpdateHandlers(options?: UpdaterOptions): boolean {
  if (!options) {
    log.error("No options provided to initializeAutoUpdateHandlers");
    return false;
  }
  if (options.mainWindow) updateMainWindow(options.mainWindow);
  const folders = { appName: app.getName(), cache: getAppCacheDir(), userData, temp: app.getPath("temp") };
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
    failures: updateFailureLogger,
    send: sendToMainWindow,
    hasWindow: () => usableMainWindow() !== null,
    backUpRunningVersion: () => versionTracker().backUpRunningVersion(),
    rolledBackFrom: () => versionTracker().rolledBackFrom,
  });
  registerUpdateRequests(updater, options.sentryDsn);
  buildMenu();
  return feed !== null;
}

function buildMenu(): void {
  initializeMenu({
    checkForUpdates,
    getPreviousVersion: () => versionTracker().getPreviousVersion(),
    automaticBackground: getUpdatePreferences().automaticBackground,
    setAutomaticBackground: (automaticBackground) => setUpdatePreferences({ automaticBackground }),
  });
}

function registerUpdateRequests(updater: Updater, sentryDsn: string | undefined) {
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
    reportUpdateError: (_event, id) => reportUpdateError(asText(id), sentryDsn),
    getAutomaticBackgroundUpdates: () => getUpdatePreferences().automaticBackground,
    setAutomaticBackgroundUpdates: (_event, enabled) => {
      setUpdatePreferences({ automaticBackground: enabled === true });
      // The menu's checkbox shows the same preference.
      buildMenu();
      return { success: true };
    },
  });
}

/** The requests that only a packaged build answers. */
export type UpdateRequest = keyof ReturnType<typeof registerUpdateRequests>;

/** The only way that an update failure reaches crash reports: the user asks for it. */
function reportUpdateError(id: string, sentryDsn?: string): { success: boolean; message: string } {
  if (!id) return { success: false, message: "Error ID is required" };
  const entry = updateFailureLogger.getAllErrors().find((candidate) => candidate.id === id);
  if (!entry) {
    log.warn("Error not found in logs:", id);
    return { success: false, message: "Error details not found" };
  }
  const reporter = sentryDsn ? crashReporter() : undefined;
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
        recentUpdateErrors: updateFailureLogger.getRecentErrors(3),
      });
      reporter.captureException(new Error(`Update Error: ${error.message}`));
    });
    return { success: true, message: "Error reported successfully" };
  } catch (error) {
    log.error("Failed to report error:", error);
    return { success: false, message: errorText(error) };
  }
}
