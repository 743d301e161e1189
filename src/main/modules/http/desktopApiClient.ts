import { app, net, session } from "electron";
import { createLogger } from "../core/logging";
import { ServiceClient } from "./serviceClient";

const log = createLogger("ApiClient");
const SIGN_IN_COOKIE = "jwt-tessavon";

/**
 * The page's sign-in, which its own scripts can't read. Chromium attaches the cookies for a URL itself, in place of
 * this one, but not all of them to every request of the desktop process.
 */
async function signInCookie(origin: string): Promise<string | undefined> {
  const [cookie] = await session.defaultSession.cookies.get({ url: origin, name: SIGN_IN_COOKIE });
  return cookie?.value ? `${SIGN_IN_COOKIE}=${cookie.value}` : undefined;
}

export const desktopApiClient = new ServiceClient({
  headers: {
    "Content-Type": "application/json",
    "x-tessavon-client": "desktop",
    ...(app.getVersion() && { "x-tessavon-desktop-version": app.getVersion() }),
  },
  signInCookie,
  // By the system's proxy and certificates, like the page.
  fetch: (url, init) => net.fetch(url, init),
  log,
});
if (process.env.DESKTOP_START_URL) desktopApiClient.refreshBaseUrl(process.env.DESKTOP_START_URL);

/** Points the client at the origin of the start URL; returns the base URL in force. */
export function refreshApiBaseUrl(startUrl: string | undefined): string | undefined {
  return desktopApiClient.refreshBaseUrl(startUrl || process.env.DESKTOP_START_URL);
}
