import type { BrowserWindow } from "electron";
import type { BlockedProcessState } from "../../../shared/desktopApi";
import type { NativeEngine } from "../native/nativeEngine";
import type { AppConfig } from "./appConfig";
import { createLogger } from "./logging";

const log = createLogger("State");
const setOrCleared = (value: unknown): string => (value ? "set" : "cleared");

let mainWindow: BrowserWindow | null = null;

export const Windows = {
  getMainWindow: (): BrowserWindow | null => mainWindow,
  setMainWindow(window: BrowserWindow | null): void {
    mainWindow = window;
    log.info("Main window", setOrCleared(window));
  },
};

const appState = {
  isQuitting: false,
  isLive: false,
  authToken: null as string | null,
  config: null as AppConfig | null,
  mainWindowCollapsed: false,
};

export const AppState = {
  getIsQuitting: (): boolean => appState.isQuitting,
  setIsQuitting(quitting: boolean): void {
    appState.isQuitting = quitting;
    log.info("Quitting state:", quitting);
  },
  setIsLive(live: boolean): void {
    appState.isLive = live;
    log.info("Live state:", live);
  },
  getAuthToken: (): string | null => appState.authToken,
  setAuthToken(token: string | null): void {
    appState.authToken = token;
    log.debug("Auth token", setOrCleared(token));
  },
  getConfig: (): AppConfig | null => appState.config,
  setConfig(config: AppConfig): void {
    appState.config = config;
    log.info("Config updated");
  },
  getMainWindowCollapsed: (): boolean => appState.mainWindowCollapsed,
  setMainWindowCollapsed(collapsed: boolean): void {
    appState.mainWindowCollapsed = collapsed;
  },
};

/** A record for the log and the debugger: the engine and the publish session know their own state. */
const streamingState = {
  isStreaming: false,
  roomId: null as string | null,
  janusSession: null as unknown,
  localStream: null as unknown,
  remoteStream: null as unknown,
};

export const StreamingState = {
  setIsStreaming(streaming: boolean): void {
    streamingState.isStreaming = streaming;
    log.info("Streaming state:", streaming);
  },
  setRoomId(roomId: string | null): void {
    streamingState.roomId = roomId;
    if (roomId) log.info("Room ID set:", roomId);
    else log.info("Room ID cleared");
  },
  setJanusSession(session: unknown): void {
    streamingState.janusSession = session;
    log.debug("Janus session", setOrCleared(session));
  },
  setLocalStream(stream: unknown): void {
    streamingState.localStream = stream;
    log.debug("Local stream", setOrCleared(stream));
  },
  setRemoteStream(stream: unknown): void {
    streamingState.remoteStream = stream;
    log.debug("Remote stream", setOrCleared(stream));
  },
};

const nativeState = {
  addonV2: null as NativeEngine | null,
  blockedProcesses: { hasBlockedProcess: false, matches: [] } as BlockedProcessState,
};

export const NativeState = {
  getAddonV2: (): NativeEngine | null => nativeState.addonV2,
  setAddonV2(engine: NativeEngine | null): void {
    nativeState.addonV2 = engine;
    log.info("Native addon V2", setOrCleared(engine));
  },
  getBlockedProcesses: (): BlockedProcessState => nativeState.blockedProcesses,
  setBlockedProcesses(state: BlockedProcessState): void {
    nativeState.blockedProcesses = state;
    log.debug(
      `Blocked processes updated: hasBlocked=${state.hasBlockedProcess}, count=${state.matches?.length ?? 0}`,
    );
  },
};
