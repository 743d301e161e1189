import { Platform } from "../platform/platform";
import { AppRoute, LOGIN_ROUTES } from "../platform/routePaths";

export interface SignOutDestination {
  path: string;
  search: string;
}

/** The sign-in page of the surface, with the way back to where the person was. */
export function signOutDestination(
  platform: Platform,
  { pathname, search }: Pick<Location, "pathname" | "search">,
): SignOutDestination {
  const held = LOGIN_ROUTES.includes(pathname) ? new URLSearchParams(search).get("redirect") : null;
  const target = encodeURIComponent(held || pathname + search);
  const redirect = `?redirect=${target}`;
  if (platform === Platform.ZOOM) return { path: AppRoute.ZOOM_LOGIN, search: `${redirect}&logged_out=true` };
  if (platform === Platform.TEAMS) return { path: AppRoute.TEAMS_LOGIN, search: redirect };
  if (platform === Platform.GOOGLE_MEET) return { path: AppRoute.MEET_LOGIN, search: redirect };
  if (platform === Platform.WEB && pathname.startsWith("/web/")) {
    return { path: AppRoute.WEB_LOGIN, search: redirect };
  }
  return { path: AppRoute.LOGIN, search: `?redirectUrl=${target}` };
}
