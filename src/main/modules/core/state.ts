import type { BrowserWindow } from "electron";
import type { BlockedProcessState } from "../../../shared/desktopApi";
import type { NativeEngine } from "../native/nativeEngine";
import type { AppConfig } from "./appConfig";

/** What several parts of the desktop process read and change. */
export const appState = {
  config: null as AppConfig | null,
  mainWindow: null as BrowserWindow | null,
  isMainWindowCollapsed: false,
  isQuitting: false,
  authToken: null as string | null,
  engine: null as NativeEngine | null,
  blockedProcesses: { hasBlockedProcess: false, matches: [] } as BlockedProcessState,
};

/** Never loads it. */
export const loadedEngine = (): NativeEngine | null => appState.engine;
