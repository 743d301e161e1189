import { join } from "node:path";
import { app, ipcMain } from "electron";
import { bridgeEvents, SIGN_IN_LISTENING } from "../../../../shared/bridgeRoutes";
import { readAdvancedModeUnlock, writeAdvancedModeConfig } from "../../core/advancedModeFile";
import { advancedModeFile } from "../../core/app";
import { focusMainWindow } from "../../core/focusMainWindow";
import { createLogger } from "../../core/logging";
import { sendToMainWindow } from "../../core/sendToMainWindow";
import { AppState, StreamingState } from "../../core/state";
import { getNativeAddon } from "../../native/addonLoader";
import { resetEngine } from "../../services/resetEngine";
import { SignInHandOff } from "../../services/signInHandOff";
import { handleNotices, handleRequests } from "../bridgeHandlers";
import { isTrustedSender } from "../trustedSender";

const log = createLogger("AuthHandlers");

const handOff = new SignInHandOff({
  platform: process.platform,
  get codeFile() {
    return join(app.getPath("userData"), "auth-token.tmp");
  },
  sendCode: (code) => sendToMainWindow(bridgeEvents.signInCode, code),
  bringWindowForward: focusMainWindow,
  keepToken: (code) => AppState.setAuthToken(code),
});

/** Hands the code of a sign-in link to the page. */
export function handleOAuthCallback(urlString: string): void {
  handOff.handleOAuthCallback(urlString);
}

function handleSetToken(token: unknown): true {
  handOff.forgetKeptCode();
  if (typeof token === "string" && token !== "") AppState.setAuthToken(token);
  return true;
}

function handleLogout(): void {
  log.info("Logout received");
  handOff.forgetKeptCode();
  const engine = getNativeAddon();
  if (engine) resetEngine(engine, log);
  StreamingState.setIsStreaming(false);
  StreamingState.setRoomId(null);
  StreamingState.setJanusSession(null);
  StreamingState.setLocalStream(null);
  StreamingState.setRemoteStream(null);
  AppState.setAuthToken(null);
}

export function registerAuthHandlers() {
  const requests = handleRequests({
    "auth.getToken": (event) => (isTrustedSender(event) ? AppState.getAuthToken() : null),
    "auth.setToken": (_event, token: unknown) => handleSetToken(token),
    "auth.syncToken": (_event, token: unknown) => handleSetToken(token),
    "auth.startWatchingAuthToken": () => handOff.startWatching(),
    "auth.stopWatchingAuthToken": () => {
      handOff.stopWatching();
      return true;
    },
    "advancedMode.set": (_event, unlock: unknown) => {
      const features = Array.isArray(unlock) ? unlock.map(String) : null;
      log.info("Set advanced mode request:", features !== null);
      writeAdvancedModeConfig(advancedModeFile(), features !== null, features);
      return { success: true };
    },
    "advancedMode.get": () => readAdvancedModeUnlock(advancedModeFile()),
  });
  const notices = handleNotices({
    onLogout: handleLogout,
    quit: () => {
      log.info("Quit app request received");
      app.quit();
    },
    restart: () => {
      log.info("Restart app request received");
      // The link that this start came from has been followed: its code or session is used up.
      app.relaunch({ args: process.argv.slice(1).filter((arg) => !arg.includes("://")) });
      app.quit();
    },
  });
  ipcMain.on(SIGN_IN_LISTENING, (_event, listens: unknown) => handOff.setPageListens(listens === true));

  log.info("Auth handlers registered");
  return { ...requests, ...notices };
}
