import { app, BrowserWindow } from "electron";
import { LaunchFlag } from "../../../shared/launchFlags";
import { isTrustedUrl } from "../../../shared/trustedUrl";
import { BRIDGE_SCRIPT, OFFLINE_PAGE } from "../core/app";
import type { AppConfig } from "../core/appConfig";
import { Timing, WindowDimensions } from "../core/constants";
import { createLogger } from "../core/logging";
import { usableMainWindow } from "../core/sendToMainWindow";
import { getStartUrl } from "../core/startUrl";
import { AppState, Windows } from "../core/state";
import { withoutSecrets, withoutUrlSecrets } from "../core/withoutSecrets";
import { onNotice } from "../ipc/bridgeHandlers";
import { callNativeMethod } from "../native/addonLoader";
import { handleOpenExternal } from "../services/openExternal";
import { keepFittedToScreen } from "./fitToScreen";
import { installDisplayMediaPicker } from "./installDisplayMediaPicker";
import { applyMainWindowWebRtcIpPolicy } from "./webrtcIpPolicy";

const log = createLogger("MainWindow");
const pageLog = createLogger("Page");
const PAGE_MESSAGE_LIMIT = 2_000;
const { width, height, collapsedWidth } = WindowDimensions.MAIN;
/** An aborted load, which ordinary navigation causes. */
const ERR_ABORTED = -3;
const ERR_INTERNET_DISCONNECTED = -106;
/** A page that dies again so soon would go on doing so. */
const CRASH_AGAIN_MS = 10_000;

/** A server that is being renewed is back within seconds. */
const SERVER_RETRY_DELAYS_MS = [3_000, 10_000];

/** Opens the main window, or brings the existing one forward. */
export function createMainWindow(config: AppConfig): BrowserWindow {
  log.info("Creating main window...");
  const existing = usableMainWindow();
  if (existing) {
    log.info("Main window already exists, focusing...");
    existing.show();
    existing.focus();
    return existing;
  }
  const startUrl = getStartUrl();
  const window = new BrowserWindow({
    width,
    height,
    minWidth: collapsedWidth,
    maxWidth: width,
    maxHeight: height,
    resizable: false,
    fullscreenable: false,
    // Dark from the start, so that no white shows before the page paints.
    backgroundColor: "#0a0a0a",
    title: config.appName,
    titleBarStyle: "hidden",
    // In the middle of the page's header, which is 52 pixels high.
    trafficLightPosition: { x: 20, y: 19 },
    ...(process.platform === "win32" && {
      titleBarOverlay: { color: "#0a0a0a", symbolColor: "#ffffff", height: 40 },
    }),
    webPreferences: {
      preload: BRIDGE_SCRIPT,
      additionalArguments: [LaunchFlag.AppVersion + config.version, LaunchFlag.StartUrl + startUrl],
      nodeIntegration: false,
      contextIsolation: true,
      // Uploads and the preview go on while the window is covered.
      backgroundThrottling: false,
    },
  });
  applyMainWindowWebRtcIpPolicy(window.webContents);
  installDisplayMediaPicker(window);
  Windows.setMainWindow(window);
  followPage(window, config, startUrl);
  followWindow(window);
  keepFittedToScreen(window);

  log.info("Loading URL:", startUrl);
  // A failed load is handled by the page events.
  window.loadURL(startUrl).catch(() => {});
  if (config.appName) window.setTitle(config.appName);
  log.info("Main window created successfully");
  return window;
}

interface LoadFailure {
  /** Chooses the page's text. */
  reason: "network" | "disconnected" | "server" | "crash";
  /** Support and IT ask for both. */
  address: string;
  error: string;
}

function showOfflinePage(window: BrowserWindow, { reason, address, error }: LoadFailure): void {
  window
    .loadFile(OFFLINE_PAGE, { query: { reason, address, error } })
    .catch((failure) => log.error("Failed to show the offline page:", failure));
}

function followPage(window: BrowserWindow, config: AppConfig, startUrl: string): void {
  const { webContents } = window;
  let crashedAt = Number.NEGATIVE_INFINITY;
  webContents.on("render-process-gone", (_event, { reason, exitCode }) => {
    if (reason === "clean-exit" || AppState.getIsQuitting()) return;
    log.error(`The page's process is gone (${reason}, ${exitCode}), loading the page anew`);
    const isRepeated = Date.now() - crashedAt < CRASH_AGAIN_MS;
    crashedAt = Date.now();
    // Either page ends what the dead one presented.
    if (isRepeated) {
      const address = withoutSecrets(startUrl);
      showOfflinePage(window, { reason: "crash", address, error: `${reason} (${exitCode})` });
    } else window.loadURL(startUrl).catch(() => {});
  });
  const replaceFailedPage = (url: string, reason: LoadFailure["reason"], error: string): void => {
    const address = withoutSecrets(url);
    log.warn(`Main window failed to load "${address}" (${error}), showing offline page`);
    showOfflinePage(window, { reason, address, error });
  };
  let serverFailures = 0;
  const retryLater = () => {
    const delayMs = SERVER_RETRY_DELAYS_MS[serverFailures];
    serverFailures += 1;
    if (delayMs === undefined) return;
    setTimeout(() => {
      // Unless somebody has pressed "Try again".
      if (window.isDestroyed() || !webContents.getURL().startsWith("file:")) return;
      window.loadURL(startUrl).catch(() => {});
    }, delayMs);
  };
  webContents.on("did-fail-load", (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ERR_ABORTED || url.startsWith("file:")) return;
    const reason = code === ERR_INTERNET_DISCONNECTED ? "disconnected" : "network";
    replaceFailedPage(url, reason, `${description || "Error"} (${code})`);
  });
  // A web server's error page counts as loaded, and has neither a title bar nor a retry. With a 4xx status, a
  // firewall may ask whether to go on, and some servers send the application itself.
  webContents.on("did-navigate", (_event, url, status, statusText) => {
    if (url.startsWith("file:") || !isTrustedUrl(url, startUrl)) return;
    if (status < 500) {
      serverFailures = 0;
      return;
    }
    replaceFailedPage(url, "server", `${status} ${statusText}`.trim());
    retryLater();
  });
  // Support gets one file for both.
  webContents.on("console-message", ({ level, message }) => {
    const text = withoutUrlSecrets(message).slice(0, PAGE_MESSAGE_LIMIT);
    if (level === "error") pageLog.error(text);
    else if (level === "warning") pageLog.warn(text);
  });
  webContents.on("did-finish-load", () => {
    if (window.isDestroyed()) return;
    if (app.isPackaged) void followUpdates(window);
    if (!config.appName) return;
    window.setTitle(config.appName);
    webContents
      .executeJavaScript(`document.title = ${JSON.stringify(config.appName)}`)
      .catch((error) => log.warn("Failed to update window/document title:", error));
  });
  webContents.on("before-input-event", (_event, input) => {
    if (input.type !== "keyDown") return;
    if (input.key === "F12" || (input.control && input.shift && input.key.toLowerCase() === "i")) {
      webContents.openDevTools();
    }
  });
  webContents.setWindowOpenHandler(({ url }) => {
    log.info("Blocking new window request for:", withoutSecrets(url));
    void handleOpenExternal(url);
    return { action: "deny" };
  });
}

async function followUpdates(window: BrowserWindow): Promise<void> {
  try {
    // Loaded late: the update client is large, and the window should not wait for it.
    const { updateMainWindow } = await import("../updates/autoUpdateHandlers");
    updateMainWindow(window);
  } catch (error) {
    log.error("Error updating auto-update handlers:", error);
  }
}

function followWindow(window: BrowserWindow): void {
  // The page stays alive for its clean-up; the process ends through the quit handshake.
  window.on("close", (event) => {
    event.preventDefault();
    if (!AppState.getIsQuitting()) app.quit();
  });
  window.on("closed", () => Windows.setMainWindow(null));
  window.on("enter-full-screen", () => window.setMaximumSize(0, 0));
  window.on("leave-full-screen", () => {
    window.setMaximumSize(width, height);
    window.setSize(AppState.getMainWindowCollapsed() ? collapsedWidth : width, height);
  });
  const dropSoon = () => {
    log.info("Main window hidden, scheduling preview disconnect...");
    setTimeout(() => dropUnseenPreview(window), Timing.DISCONNECT_DELAY);
  };
  window.on("hide", dropSoon);
  window.on("minimize", dropSoon);
  // Otherwise the engine would capture and encode the chosen window all day. The page connects again with the focus.
  let away: ReturnType<typeof setInterval> | undefined;
  window.on("blur", () => {
    clearInterval(away);
    away = setInterval(dropPreview, Timing.PREVIEW_WITHOUT_FOCUS);
  });
  window.on("focus", () => clearInterval(away));
}

function dropUnseenPreview(window: BrowserWindow): void {
  if (!window.isDestroyed() && window.isVisible() && !window.isMinimized()) {
    log.info("Main window shown during delay, skipping disconnect");
    return;
  }
  dropPreview();
  log.info("Main window hidden, disconnected preview client");
}

const dropPreview = () => callNativeMethod("disconnectLocalClient", "desktop-preview");

onNotice("offline.retry", () => {
  const window = usableMainWindow();
  if (!window) return;
  const startUrl = getStartUrl();
  log.info("Offline retry requested, reloading:", startUrl);
  // The page's own event shows the offline page again.
  window.loadURL(startUrl).catch((error: { errno?: number }) => {
    // An aborted load went on to another URL at once.
    if (error.errno !== ERR_ABORTED) log.error("Offline retry loadURL failed:", error);
  });
});
