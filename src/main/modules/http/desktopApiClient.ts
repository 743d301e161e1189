import { app, net, session } from "electron";
import { createLogger } from "../core/logging";
import { ServiceClient } from "./serviceClient";
import { signInCookie } from "./signInCookie";

const log = createLogger("ApiClient");

export const desktopApiClient = new ServiceClient({
  headers: {
    "Content-Type": "application/json",
    "x-tessavon-client": "desktop",
    ...(app.getVersion() && { "x-tessavon-desktop-version": app.getVersion() }),
  },
  signInCookie: (origin) => signInCookie(origin, (filter) => session.defaultSession.cookies.get(filter)),
  // By the system's proxy and certificates, like the page. Chromium's own choice of cookies would take the place of
  // the sign-in, and lacks those of a page's partition.
  fetch: (url, init) => net.fetch(url, { ...init, credentials: "omit" }),
  log,
});
if (process.env.DESKTOP_START_URL) desktopApiClient.refreshBaseUrl(process.env.DESKTOP_START_URL);

/** Points the client at the origin of the start URL; returns the base URL in force. */
export function refreshApiBaseUrl(startUrl: string | undefined): string | undefined {
  return desktopApiClient.refreshBaseUrl(startUrl || process.env.DESKTOP_START_URL);
}
