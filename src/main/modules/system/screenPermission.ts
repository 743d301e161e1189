import { setTimeout as sleep } from "node:timers/promises";
import type { ScreenPermissionResult } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";

const log = createLogger("SystemHandlers");

/** The system takes a moment to enter the application in its list. */
const REGISTRATION_MS = 500;

const SETTINGS_ADDRESS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture",
  win32: "ms-settings:privacy",
};

interface ScreenPermissionDeps {
  platform: NodeJS.Platform;
  /** On macOS. */
  mediaAccessStatus(): string;
  isAllowedByWindows(): Promise<boolean>;
  listScreens(): Promise<unknown>;
  open(address: string): Promise<void>;
}

/** Whether the application may capture the screen, and the way to the setting that decides it. */
export class ScreenPermission {
  constructor(private readonly deps: ScreenPermissionDeps) {}

  async handleCheckScreenPermission(): Promise<boolean> {
    const { platform, mediaAccessStatus, isAllowedByWindows } = this.deps;
    try {
      if (platform === "darwin") return mediaAccessStatus() === "granted";
      return platform !== "win32" || (await isAllowedByWindows());
    } catch (error) {
      log.error("Check screen permission error:", error);
      return false;
    }
  }

  async handleRequestScreenPermission(): Promise<ScreenPermissionResult> {
    const { platform, mediaAccessStatus, isAllowedByWindows, listScreens } = this.deps;
    if (platform === "win32") {
      const granted = await isAllowedByWindows();
      return { granted, status: granted ? "granted" : "denied" };
    }
    if (platform !== "darwin") return { granted: false };
    const status = mediaAccessStatus();
    if (status === "granted") return { granted: true, status };
    try {
      log.info("Triggering screen capture to register app in permission list...");
      await listScreens();
      await sleep(REGISTRATION_MS);
      return { granted: false, status };
    } catch (error) {
      log.error("Error requesting screen permission:", error);
      return { granted: false, status, error: errorText(error) };
    }
  }

  handleOpenScreenRecordingPreferences(): void {
    const address = SETTINGS_ADDRESS[this.deps.platform];
    if (!address) return;
    this.deps.open(address).catch((error) => log.error("Failed to open the privacy settings:", error));
  }
}
