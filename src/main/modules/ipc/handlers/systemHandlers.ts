import { ipcMain } from "electron";
import { bridgeNotices, bridgeRequests } from "../../../../shared/bridgeRoutes";
import type { CrashReportUser, NativeCallResult } from "../../../../shared/desktopApi";
import { createLogger } from "../../core/logging";
import { setUser } from "../../core/sentry";
import { AppState } from "../../core/state";
import { handleOpenExternal } from "../../services/openExternal";

const log = createLogger("SystemHandlers");

function handleGetDesktopStartUrl(): string | null {
  return AppState.getConfig()?.startUrl || process.env.DESKTOP_START_URL || null;
}

function handleSentrySetUser(user: CrashReportUser | null): NativeCallResult {
  try {
    setUser(user ? { ...user } : null);
    log.info("Sentry user context set:", user?.id ?? "anonymous");
    return { success: true };
  } catch (error) {
    log.error("Failed to set Sentry user:", error);
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
}

export function registerSystemHandlers(): void {
  ipcMain.handle(bridgeRequests.getDesktopStartUrl, handleGetDesktopStartUrl);
  ipcMain.handle(bridgeRequests.setCrashReportUser, (_event, user: CrashReportUser | null) =>
    handleSentrySetUser(user),
  );
  ipcMain.on(bridgeNotices.openExternal, (_event, url: unknown) => void handleOpenExternal(url));
  log.info("System handlers registered");
}
