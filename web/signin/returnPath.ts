import { browserStorage } from "../platform/browserStorage";
import { safeReturnPath } from "../platform/routePaths";

/** Where to go after a sign-in that leaves the page, for instance to a provider. */
const RETURN_KEY = "auth-redirect-url";

export function rememberReturnPath(target: string | null): void {
  browserStorage.write(RETURN_KEY, safeReturnPath(target) ?? null);
}

export function rememberedReturnPath(): string | undefined {
  return safeReturnPath(browserStorage.read(RETURN_KEY));
}

export function takeRememberedReturnPath(): string {
  const path = rememberedReturnPath();
  rememberReturnPath(null);
  return path ?? "/";
}

/** The return path named by the page's URL. */
export function requestedReturnPath(search = window.location.search): string | undefined {
  return safeReturnPath(new URLSearchParams(search).get("redirect"));
}
