import { app, type BrowserWindow } from "electron";
import { ROOT_DIR } from "../core/app";
import { initializeConfig } from "../core/config";
import { DEFAULT_SCHEME } from "../core/constants";
import { createLogger } from "../core/logging";
import { usableMainWindow } from "../core/sendToMainWindow";
import { AppState } from "../core/state";
import { withoutSecrets } from "../core/withoutSecrets";
import { handleOAuthCallback } from "../ipc/handlers/authHandlers";
import { pendingConsent } from "../ipc/handlers/damHandlers";
import { createMainWindow } from "../windows/mainWindow";
import { cleanLink, routeDeepLink } from "./deepLinkRoute";
import { exchangeDamSession } from "./exchangeDamSession";

const log = createLogger("DeepLinks");

const currentScheme = (): string => AppState.getConfig()?.deepLinkScheme ?? DEFAULT_SCHEME;

function registerDeepLinkProtocol(): boolean {
  const scheme = currentScheme();
  log.info("Registering deep link protocol:", scheme);
  // In development the shell's own program runs, with the application's folder as its argument. In full:
  // the browser that opens a link starts it from a folder of its own.
  const [program, args] = process.defaultApp ? [process.execPath, [app.getAppPath()]] : [];
  const registered = app.setAsDefaultProtocolClient(scheme, program, args);
  log.debug("Default protocol client:", app.isDefaultProtocolClient(scheme, program, args));
  return registered;
}

/** Makes the application the handler of its links. */
export function initializeDeepLinks(): boolean {
  const registered = registerDeepLinkProtocol();
  log.info("Deep links initialized");
  return registered;
}

const openMainWindow = () => createMainWindow(AppState.getConfig() ?? initializeConfig(ROOT_DIR));

/** Acts on one link; returns whether it did. Throws for a text that is no URL. */
export function handleDeepLink(
  rawUrl: string,
  { createWindow = openMainWindow }: { createWindow?: () => BrowserWindow } = {},
): boolean {
  const link = cleanLink(rawUrl);
  if (!link) {
    log.warn("Deep link ignored: empty value");
    return false;
  }
  log.info("Handling deep link (raw):", withoutSecrets(rawUrl));
  log.info("Handling deep link (sanitized):", withoutSecrets(link));
  const route = routeDeepLink(link, currentScheme());
  if (route.to !== "open") {
    const { host, pathname, searchParams } = new URL(link);
    log.info("Deep link host:", host);
    log.info("Deep link path:", pathname);
    log.info("Deep link params:", [...searchParams.keys()].join(", "));
  }

  const bringForward = (): BrowserWindow => {
    const window = usableMainWindow();
    if (!window) return createWindow();
    window.show();
    window.focus();
    return window;
  };

  switch (route.to) {
    case "open":
      log.info("Open command received");
      bringForward();
      return true;
    case "damCallback":
      if (route.sessionId && route.damType) {
        const window = bringForward();
        if (pendingConsent().take(route.damType)) {
          void exchangeDamSession(route.sessionId, route.damType, window);
        } else log.warn("No storage service is being connected, so the link connects none");
      }
      return true;
    case "signIn":
      log.info("OAuth callback detected in URL:", withoutSecrets(link));
      handleOAuthCallback(link);
      if (route.bringForward) bringForward();
      return route.bringForward;
    case "join":
      log.info("Join room request received for room:", route.room);
      bringForward();
      return true;
    case "unknown":
      log.info("Unhandled deep link path:", route.path);
      return false;
    case "nowhere":
      return false;
  }
}
