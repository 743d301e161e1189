import { app, desktopCapturer, nativeImage, shell, systemPreferences } from "electron";
import type { CrashReportUser, DesktopLoss, NativeCallResult } from "../../../../shared/desktopApi";
import { errorText } from "../../core/errorText";
import { createLogger } from "../../core/logging";
import { setLoss } from "../../core/lossQuestion";
import { runCommand } from "../../core/runCommand";
import { usableMainWindow } from "../../core/sendToMainWindow";
import { setUser } from "../../core/sentry";
import { AppState } from "../../core/state";
import { getNativeAddon } from "../../native/addonLoader";
import { handleOpenExternal } from "../../services/openExternal";
import { showLog } from "../../services/showLog";
import { AppIcons } from "../../sources/appIcons";
import { AppNames } from "../../sources/appNames";
import { SourcePicker } from "../../sources/sourcePicker";
import { WindowApps } from "../../sources/windowApps";
import { computeDeviceName } from "../../system/deviceName";
import { showLiveBadge } from "../../system/liveBadge";
import { setScreenKeptOn, setUploading } from "../../system/screenKeptOn";
import { ScreenPermission } from "../../system/screenPermission";
import { isWindowsScreenRecordingAllowed } from "../../system/windowsConsent";
import { collapseMainWindow } from "../../windows/collapseMainWindow";
import { handleNotices, handleRequests } from "../bridgeHandlers";

const log = createLogger("SystemHandlers");
const { platform } = process;

function handleSentrySetUser(user: CrashReportUser | null): NativeCallResult {
  try {
    setUser(user ? { ...user } : null);
    log.info("Sentry user context set:", user?.id ?? "anonymous");
    return { success: true };
  } catch (error) {
    log.error("Failed to set Sentry user:", error);
    return { success: false, error: errorText(error) };
  }
}

const handleGetDesktopStartUrl = (): string | null => AppState.getConfig()?.startUrl ?? null;

let deviceName: Promise<string> | undefined;

function handleGetDeviceName(): Promise<string> {
  deviceName ??= computeDeviceName(platform, runCommand);
  return deviceName;
}

function openSourcePicker(): SourcePicker {
  const windowApps = new WindowApps(platform, getNativeAddon);
  const appNames = new AppNames(runCommand);
  const appIcons = new AppIcons({
    platform,
    getEngine: getNativeAddon,
    run: runCommand,
    readImage: (path) => nativeImage.createFromPath(path),
    getFileIcon: (path) => app.getFileIcon(path, { size: "large" }),
    windowApps,
    appNames,
  });
  return new SourcePicker({
    platform,
    // Asking for the windows' icons here can end the process.
    listSources: () =>
      desktopCapturer.getSources({
        types: ["window", "screen"],
        thumbnailSize: { width: 320, height: 180 },
        fetchWindowIcons: false,
      }),
    windowApps,
    appNames,
    appIcons,
  });
}

function openScreenPermission(): ScreenPermission {
  return new ScreenPermission({
    platform,
    mediaAccessStatus: () => systemPreferences.getMediaAccessStatus("screen"),
    isAllowedByWindows: () => isWindowsScreenRecordingAllowed({ exePath: app.getPath("exe"), logger: log }),
    listScreens: () => desktopCapturer.getSources({ types: ["screen"] }),
    open: (address) => shell.openExternal(address),
  });
}

export function registerSystemHandlers() {
  const picker = openSourcePicker();
  const permission = openScreenPermission();

  const requests = handleRequests({
    getDesktopStartUrl: handleGetDesktopStartUrl,
    getDeviceName: handleGetDeviceName,
    getSourcesWithThumbnails: () => picker.handleGetSourcesWithThumbnails(),
    "screen.checkPermission": () => permission.handleCheckScreenPermission(),
    "screen.requestPermission": () => permission.handleRequestScreenPermission(),
    "screen.openSystemPreferences": () => permission.handleOpenScreenRecordingPreferences(),
    "sentry.setUser": (_event, user: CrashReportUser | null) => handleSentrySetUser(user),
    setMainWindowCollapsed: (_event, collapsed: unknown) => collapseMainWindow(collapsed === true),
  });
  const notices = handleNotices({
    openExternal: (_event, url: unknown) => void handleOpenExternal(url),
    showLog: () => showLog(),
    setScreenKeptOn: (_event, isKept: unknown) => setScreenKeptOn(isKept === true),
    setContentProtection: (_event, isProtected: unknown) =>
      usableMainWindow()?.setContentProtection(isProtected === true),
    setLoss(_event, told: DesktopLoss | null) {
      setLoss(told);
      showLiveBadge(told?.isLive === true);
    },
    setUploading: (_event, isUploading: unknown) => setUploading(isUploading === true),
  });
  log.info("System handlers registered");
  return { ...requests, ...notices };
}
