import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { app, autoUpdater, BrowserWindow, net, powerMonitor, session } from "electron";
import { bridgeEvents } from "../shared/bridgeRoutes";
import { ROOT_DIR } from "./modules/core/app";
import { initializeConfig } from "./modules/core/config";
import { DEFAULT_SCHEME, DISABLED_CHROMIUM_FEATURES } from "./modules/core/constants";
import { HeldLinks } from "./modules/core/heldLinks";
import { initializeLogging } from "./modules/core/initializeLogging";
import { createLogger } from "./modules/core/logging";
import { confirmLoss, noteShutdown } from "./modules/core/lossQuestion";
import { PageCleanup } from "./modules/core/pageCleanup";
import { sendToMainWindow, usableMainWindow } from "./modules/core/sendToMainWindow";
import { initializeSentry } from "./modules/core/sentry";
import { findProtocolUrl, initializeSingleInstance } from "./modules/core/singleInstance";
import { getStartUrl } from "./modules/core/startUrl";
import { AppState, Windows } from "./modules/core/state";
import { refreshApiBaseUrl } from "./modules/http/desktopApiClient";
import { onNotice } from "./modules/ipc/bridgeHandlers";
import { initializeAdobeIntegration } from "./modules/ipc/handlers/adobeHandlers";
import { registerAllIPCHandlers } from "./modules/ipc/index";
import { loadNativeAddonV2 } from "./modules/native/addonLoader";
import { handleDeepLink, initializeDeepLinks } from "./modules/services/deepLinks";
import { initializeMenu } from "./modules/services/menuBuilder";
import { initializeVersionManager } from "./modules/updates/versionManager";
import { createMainWindow } from "./modules/windows/mainWindow";
import { answerProxies } from "./modules/windows/proxySignIn";

// Taken over by the browser engine only before the application is ready.
app.commandLine.appendSwitch("disable-features", DISABLED_CHROMIUM_FEATURES.join(","));
app.commandLine.appendSwitch("allow-loopback-in-peer-connection");

const FIRST_UPDATE_CHECK_DELAY_MS = 5_000;
/** Normally the system's updater ends the process long before. */
const UPDATER_ENDS_APP_WITHIN_MS = 5_000;

const log = createLogger("Main");
const startConfig = initializeConfig(ROOT_DIR);
AppState.setConfig(startConfig);
refreshApiBaseUrl(getStartUrl());
initializeLogging(startConfig);
initializeSentry(startConfig, ROOT_DIR, async (url, init) => {
  await app.whenReady();
  return net.fetch(url, init);
});

const openMainWindow = (): BrowserWindow => createMainWindow(startConfig);
if (startConfig.appName) app.setName(startConfig.appName);
if (process.platform === "win32") {
  app.setAppUserModelId("com.tessavon.quorvane");
  const userData = join(app.getPath("appData"), "tessavon-quorvane");
  // Electron refuses a folder that does not exist, and at the first start it may not.
  mkdirSync(userData, { recursive: true });
  app.setPath("userData", userData);
}

const links = new HeldLinks((url) => handleDeepLink(url, { createWindow: openMainWindow }));
const singleInstance = initializeSingleInstance({
  handleDeepLink: (url) => links.open(url),
  createWindow: openMainWindow,
  scheme: startConfig.deepLinkScheme ?? DEFAULT_SCHEME,
});

const pageCleanup = new PageCleanup({
  sendClosingNotice: () => sendToMainWindow(bridgeEvents.closingNotice),
  onAnswer: (listener) => onNotice("webSocketSingleton.sendCleanupDone", listener),
});
onNotice("webSocketSingleton.registerCleanupHandler", () => pageCleanup.expectAnswer(true));
onNotice("webSocketSingleton.unregisterCleanupHandler", () => pageCleanup.expectAnswer(false));
// During sign-out the page can navigate away without withdrawing its clean-up.
onNotice("onLogout", () => pageCleanup.expectAnswer(false));

app.on("window-all-closed", () => {
  if (process.platform !== "darwin") app.quit();
});
app.on("activate", () => {
  if (singleInstance.hasLock && app.isReady() && !usableMainWindow()) openMainWindow();
});
app.on("open-url", (event, url) => {
  event.preventDefault();
  links.open(url);
});

let isUpdating = false;
autoUpdater.on("before-quit-for-update", () => {
  isUpdating = true;
});
autoUpdater.on("error", () => {
  // macOS can refuse the update even when all windows have closed for it.
  if (isUpdating && AppState.getIsQuitting()) {
    app.relaunch();
    app.exit(0);
  }
  isUpdating = false;
});

app.on("before-quit", async (event) => {
  if (!singleInstance.hasLock || AppState.getIsQuitting()) return;
  event.preventDefault();
  const isWanted = isUpdating || (await confirmLoss("Quit"));
  if (!isWanted || AppState.getIsQuitting()) return;
  AppState.setIsQuitting(true);
  singleInstance.dispose();
  await pageCleanup.run().finally(endApp);
});

function endApp(): void {
  // Chromium writes local storage with a delay, and the page has just noted what it couldn't send.
  session.defaultSession.flushStorageData();
  const windows = BrowserWindow.getAllWindows();
  if (isUpdating && process.platform === "darwin" && windows.length > 0) {
    // The updater of macOS restarts the app only once all windows are closed; an exit here would be the end.
    for (const window of windows) window.destroy();
    setTimeout(() => app.exit(0), UPDATER_ENDS_APP_WITHIN_MS);
  } else {
    // `exit` still raises "quit", on which an update waits to be installed.
    app.exit(0);
  }
}

function openStartLink(): void {
  // macOS sends it as an event.
  const link = process.platform === "darwin" ? undefined : findProtocolUrl(process.argv.slice(1));
  if (!link) return;
  try {
    handleDeepLink(link, { createWindow: openMainWindow });
  } catch (error) {
    log.error("Startup deep link handling failed:", error);
  }
}

void app.whenReady().then(async () => {
  if (!singleInstance.hasLock) return;
  loadNativeAddonV2();
  initializeDeepLinks();
  registerAllIPCHandlers();
  links.release();
  answerProxies();
  openStartLink();
  openMainWindow();
  // Its default isn't prevented: the system waits for nobody.
  powerMonitor.on("shutdown", noteShutdown);
  initializeMenu();
  initializeVersionManager();
  initializeAdobeIntegration();
  if (app.isPackaged) {
    // Loaded late: the update client is large, and the window should not wait for it.
    const { checkForUpdates, initializeAutoUpdateHandlers } = await import(
      "./modules/updates/autoUpdateHandlers"
    );
    const { sentryDsn } = startConfig;
    if (!initializeAutoUpdateHandlers({ mainWindow: Windows.getMainWindow(), sentryDsn })) return;
    setTimeout(() => {
      checkForUpdates().then(
        (info) => log.info("First update check done, the feed has", info?.version),
        (error) => log.error("Auto-update check failed:", error),
      );
    }, FIRST_UPDATE_CHECK_DELAY_MS);
  }
});
