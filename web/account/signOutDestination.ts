import { tabStorage } from "../platform/browserStorage";
import { HOST_CAPABILITIES } from "../platform/hostCapabilities";
import type { Platform } from "../platform/platform";
import { buildLoginRedirectUrl } from "../platform/routePaths";

/** Says the same as the URL, for a sign-in page that is reached in another way. */
export const ZOOM_LOGGED_OUT_KEY = "zoom_logged_out";

export function hasJustSignedOut(): boolean {
  return (
    new URLSearchParams(window.location.search).get("logged_out") === "true" ||
    tabStorage.read(ZOOM_LOGGED_OUT_KEY) === "true"
  );
}

export interface SignOutDestination {
  path: string;
  search: string;
}

/** The general sign-in page has a name of its own for the way back. */
const GENERAL_PAGE = /^\/login\?redirect=/;

/** A page that signs people in by itself is told that they have just signed out. */
export function signOutDestination(
  platform: Platform,
  location: Pick<Location, "pathname" | "search">,
): SignOutDestination {
  const url = buildLoginRedirectUrl(platform, location).replace(GENERAL_PAGE, "/login?redirectUrl=");
  const [path = "", query] = url.split("?");
  return {
    path,
    search: `?${query}${HOST_CAPABILITIES[platform].signsInByItself ? "&logged_out=true" : ""}`,
  };
}
