import { settleUnsentSignOut } from "../account/endServiceSession";
import { desktopBridge } from "../platform/desktopBridge";
import { isDevHost } from "../platform/devHost";
import { rememberedReturnPath } from "./returnPath";

const SIGN_IN_PATH = "/api/v1/auth/auth0/login";

function signInPath(params: Record<string, string>): string {
  return `${SIGN_IN_PATH}?${new URLSearchParams(params)}`;
}

/** For a browser of its own: always encrypted, but on a developer's machine, which has no certificate. */
function ownSecureUrl(path: string): string {
  const { host, protocol } = window.location;
  return `${isDevHost() ? protocol : "https:"}//${host}${path}`;
}

/** Starts the sign-in at a provider, or at a company's own by its connection name. */
export async function loginWithProvider(connection: string): Promise<void> {
  await settleUnsentSignOut();
  const bridge = desktopBridge();
  if (bridge) bridge.openExternal(ownSecureUrl(signInPath({ connection, from: "desktop" })));
  else window.location.assign(signInPath({ connection, redirect_url: rememberedReturnPath() ?? "/" }));
}

/** From a meeting's page in the browser, back to it. */
export async function loginToMeeting(connection: string, target: string): Promise<void> {
  await settleUnsentSignOut();
  window.location.replace(signInPath({ connection, from: "web", redirect_url: target }));
}
