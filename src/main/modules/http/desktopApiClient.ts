import { app, session } from "electron";
import { createLogger } from "../core/logging";
import { ServiceClient } from "./serviceClient";

const log = createLogger("ApiClient");
const SIGN_IN_COOKIE = "jwt-tessavon";

/** The desktop process has no cookie jar: the page's own holds the sign-in, unreadable for its scripts. */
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
  log,
});
if (process.env.DESKTOP_START_URL) desktopApiClient.refreshBaseUrl(process.env.DESKTOP_START_URL);

/** Points the client at the origin of the start URL; returns the base URL in force. */
export function refreshApiBaseUrl(startUrl: string | undefined): string | undefined {
  return desktopApiClient.refreshBaseUrl(startUrl || process.env.DESKTOP_START_URL);
}
