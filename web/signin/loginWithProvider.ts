import { settleUnsentSignOut } from "../account/endServiceSession";
import { authApi } from "../api/authApi";
import { isDevHost } from "../platform/devHost";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { rememberedReturnPath } from "./returnPath";

const SIGN_IN_PATH = "/api/v1/auth/auth0/login";
const COPY_OVERLAY_DELAY_MS = 1000;

export function signInPath(params: Record<string, string>): string {
  return `${SIGN_IN_PATH}?${new URLSearchParams(params)}`;
}

/** For a browser of its own: always encrypted, but on a developer's machine, which has no certificate. */
export function ownSecureUrl(path: string): string {
  const { host, protocol } = window.location;
  return `${isDevHost() ? protocol : "https:"}//${host}${path}`;
}

async function loginThroughZoom(connection: string): Promise<void> {
  const { openZoomUrl } = await import("../platform/zoomSdk");
  // The sign-in works without a prepared session too.
  const { sessionId } = await authApi.prepareZoomSession().catch(() => ({ sessionId: undefined }));
  const query = new URLSearchParams({ connection, ...(sessionId && { sessionId }) });
  await openZoomUrl({ url: ownSecureUrl(`/api/v1/auth/zoom/authorize?${query}`) });
}

export function meetSignInUrl(connection: string): string {
  return ownSecureUrl(signInPath({ connection, from: "google-meet" }));
}

/** Meet's frame may forbid new windows. Whether a link got through cannot be known, so the URL is shown too. */
async function openMeetSignIn(connection: string): Promise<void> {
  const url = meetSignInUrl(connection);
  try {
    if (window.open(url, "_blank")?.closed === false) return;
  } catch (error) {
    console.warn("window.open blocked:", error);
  }
  let delayMs = COPY_OVERLAY_DELAY_MS;
  try {
    Object.assign(document.createElement("a"), {
      href: url,
      target: "_blank",
      rel: "noopener noreferrer",
    }).click();
  } catch (error) {
    console.warn("Link click blocked:", error);
    delayMs = 0;
  }
  const { showAuthUrlCopyOverlay } = await import("./hosts/showAuthUrlCopyOverlay");
  setTimeout(() => showAuthUrlCopyOverlay(url), delayMs);
}

interface ProviderLogin {
  /** Where the page runs. Without any of them, in a browser. */
  isZoomPlugin?: boolean;
  isTeamsPlugin?: boolean;
  isGoogleMeetPlugin?: boolean;
  isDesktopShell?: boolean;
  /** Signs in through the Teams client. */
  teamsLoginFunc?: (connection: string) => Promise<void>;
  /** The connection: a provider's, or a company's own by its name. */
  provider: string;
}

/** Starts the sign-in in the way that the page's surroundings allow. */
export async function loginWithProvider({ provider: connection, ...place }: ProviderLogin): Promise<void> {
  await settleUnsentSignOut();
  if (place.isZoomPlugin) return loginThroughZoom(connection);
  if (place.isTeamsPlugin && place.teamsLoginFunc) return place.teamsLoginFunc(connection);
  if (place.isGoogleMeetPlugin) return openMeetSignIn(connection);
  const bridge = place.isDesktopShell ? getDesktopBridge() : undefined;
  if (bridge) bridge.openExternal(ownSecureUrl(signInPath({ connection, from: "desktop" })));
  else window.location.assign(signInPath({ connection, redirect_url: rememberedReturnPath() ?? "/" }));
}

/**
 * From a meeting's page in the browser, back to it. Resolves with false if this page stays: its uploads would end with
 * it, and go on as soon as it finds the session.
 */
export async function loginToMeeting(connection: string, target: string): Promise<boolean> {
  await settleUnsentSignOut();
  const path = signInPath({ connection, from: "web", redirect_url: target });
  const otherTab = sharedStore.get(lossAtom) && window.open(path, "_blank");
  if (otherTab) otherTab.opener = null;
  else window.location.replace(path);
  return !otherTab;
}
