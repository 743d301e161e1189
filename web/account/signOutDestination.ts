import { tabStorage } from "../platform/browserStorage";
import { Platform } from "../platform/platform";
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

/** Zoom's sign-in page signs people in by itself, unless it is told that they have just signed out. */
export function signOutDestination(
  platform: Platform,
  location: Pick<Location, "pathname" | "search">,
): SignOutDestination {
  const [path = "", query] = buildLoginRedirectUrl(platform, location).split("?");
  return { path, search: `?${query}${platform === Platform.ZOOM ? "&logged_out=true" : ""}` };
}
