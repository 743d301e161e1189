import type { Platform } from "./platform";

export const AppRoute = {
  HOME: "/",
  LOGIN: "/login",
  OPEN_DESKTOP: "/open-desktop",
  ACCEPT_INVITATION: "/invitations/accept",
  AUTH_GOOGLEMEET_SUCCESS: "/auth/google-meet/success",
  AUTH_DAM_SUCCESS: "/auth/dam/success",
  AUTH_DAM_CONNECT: "/auth/dam/connect",
  ZOOM: "/zoom",
  ZOOM_LOGIN: "/zoom/login",
  ZOOM_WAITING_ROOM: "/zoom/waiting-room",
  TEAMS_MEETING: "/teams/meeting/:id",
  TEAMS_SIDE_PANEL: "/teams/side-panel",
  TEAMS_LOGIN: "/teams/login",
  TEAMS_AUTH_CALLBACK: "/teams/auth/callback",
  GOOGLE_MEET: "/google-meet",
  MEET_LOGIN: "/google-meet/login",
  WEB_LOGIN: "/web/login",
} as const;
export type AppRoute = (typeof AppRoute)[keyof typeof AppRoute];

/** Meeting ids are encoded: Zoom's are base64, and may hold "/". */
export function hostMeetingPath(host: "zoom" | "teams" | "google-meet", meetingId: string): string {
  return `/${host}/meeting/${encodeURIComponent(meetingId)}`;
}

export const isMeetingPath = (path: string): boolean => /^\/[^/]+\/meeting\//.test(path);

export const AUTH_ROUTES_CONFIG = {
  defaultRedirect: AppRoute.HOME,
  loginRoute: AppRoute.LOGIN,
} as const;

/** The page that signs people in, by host. A browser's meeting link has its own. */
const LOGIN_PAGES = {
  web: AppRoute.LOGIN,
  desktop: AppRoute.LOGIN,
  zoom: AppRoute.ZOOM_LOGIN,
  teams: AppRoute.TEAMS_LOGIN,
  meet: AppRoute.MEET_LOGIN,
} as const satisfies Record<Platform, AppRoute>;
export type LoginRoute = (typeof LOGIN_PAGES)[Platform] | typeof AppRoute.WEB_LOGIN;
export const LOGIN_ROUTES: readonly string[] = [...Object.values(LOGIN_PAGES), AppRoute.WEB_LOGIN];

/** Where a signed-out user is sent so that signing in leads back to `target` (path and query). */
export function loginPathFor(target: string): string {
  return `${AUTH_ROUTES_CONFIG.loginRoute}?redirectUrl=${encodeURIComponent(target)}`;
}

/**
 * A return URL comes from the page's own URL, so anyone can write it: only a path of this
 * origin passes. Browsers read "/\host" and "//host" as other hosts, and the router throws on them.
 */
export function safeReturnPath(target: string | null | undefined): string | undefined {
  if (!target?.startsWith("/")) return undefined;
  try {
    const url = new URL(target, window.location.origin);
    if (url.origin !== window.location.origin || url.pathname.startsWith("//")) return undefined;
    return url.pathname + url.search + url.hash;
  } catch {
    return undefined;
  }
}

/** The sign-in page of the surface, with the way back. From a sign-in page the way back stays the one it has. */
export function buildLoginRedirectUrl(
  platform: Platform,
  { pathname, search }: Pick<Location, "pathname" | "search">,
): string {
  const held = LOGIN_ROUTES.includes(pathname) ? new URLSearchParams(search).get("redirect") : null;
  const target = held || pathname + search;
  const isWebMeeting = platform === "web" && pathname.startsWith("/web/");
  const page = isWebMeeting ? AppRoute.WEB_LOGIN : LOGIN_PAGES[platform];
  return `${page}?redirect=${encodeURIComponent(target)}`;
}
