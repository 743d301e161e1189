import { safeReturnPath } from "../platform/routePaths";

/** Where to go after a sign-in that leaves the page, for instance to a provider. */
const RETURN_KEY = "auth-redirect-url";

export function rememberReturnPath(target: string | null): void {
  const path = safeReturnPath(target);
  try {
    if (path) window.localStorage.setItem(RETURN_KEY, path);
    else window.localStorage.removeItem(RETURN_KEY);
  } catch {
    // Sign-in then ends on the start page.
  }
}

export function rememberedReturnPath(): string | undefined {
  try {
    return safeReturnPath(window.localStorage.getItem(RETURN_KEY));
  } catch {
    return undefined;
  }
}

export function takeRememberedReturnPath(): string {
  const path = rememberedReturnPath();
  rememberReturnPath(null);
  return path ?? "/";
}

/** The way back that the page's own address names. */
export function requestedReturnPath(search = window.location.search): string | undefined {
  return safeReturnPath(new URLSearchParams(search).get("redirect"));
}
