export type DesktopHandoffPath =
  "/open" | `/callback?code=${string}` | `/dam/callback?damSession=${string}&damType=${string}`;
/** Starts the desktop app. The scheme comes from the build's settings. */
export type DesktopHandoffLink = `${string}:/${DesktopHandoffPath}`;

/** What the desktop app is started with: a sign-in, a connected storage, or nothing but itself. */
export function desktopHandoffPath(query: URLSearchParams): DesktopHandoffPath {
  const code = query.get("code");
  if (code) return `/callback?code=${encodeURIComponent(code)}`;
  const damType = query.get("damType");
  const damSession = query.get("damSession");
  if (damType && damSession && query.get("success") === "true") {
    return `/dam/callback?damSession=${encodeURIComponent(damSession)}&damType=${encodeURIComponent(damType)}`;
  }
  return "/open";
}
