import { browserStorage } from "../platform/browserStorage";
import { safeReturnPath } from "../platform/routePaths";

/** Where to go after a sign-in that leaves the page, for instance to a provider. */
const RETURN_KEY = "auth-redirect-url";

function namedTarget(search: string): string | null {
  const query = new URLSearchParams(search);
  return query.get("redirectUrl") ?? query.get("redirect");
}

/** Remembers the path that the sign-in page's query names, or none. */
export function rememberReturnPath(search: string): void {
  browserStorage.write(RETURN_KEY, safeReturnPath(namedTarget(search)) ?? null);
}

export function rememberedReturnPath(): string | undefined {
  // The page's own URL first: all tabs share the storage, and another one's sign-in page may have written to it.
  return safeReturnPath(namedTarget(window.location.search) ?? browserStorage.read(RETURN_KEY));
}

export function takeRememberedReturnPath(): string {
  const path = rememberedReturnPath();
  browserStorage.write(RETURN_KEY, null);
  return path ?? "/";
}

/** The return path named by the page's URL. */
export function requestedReturnPath(search = window.location.search): string | undefined {
  return safeReturnPath(new URLSearchParams(search).get("redirect"));
}
