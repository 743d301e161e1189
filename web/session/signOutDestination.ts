import { Platform } from "../platform/platform";
import { buildLoginRedirectUrl } from "../platform/routePaths";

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
