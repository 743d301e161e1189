import { browserStorage } from "../platform/browserStorage";

const KEY = "tessavon-unsent-sign-out";

/**
 * A sign-out that the service has not heard of: the browser still holds the session's cookie, which the page
 * cannot remove. In local storage, since the cookie serves all tabs and outlives this one.
 */
export function rememberUnsentSignOut(): void {
  browserStorage.write(KEY, "true");
}

/** Sent to the service, or obsolete because a user has signed in since. */
export function forgetUnsentSignOut(): void {
  browserStorage.write(KEY, null);
}

export function isSignOutUnsent(): boolean {
  return browserStorage.read(KEY) !== null;
}
