const KEY = "tessavon-unsent-sign-out";

/**
 * A sign-out that the service has not heard of: the browser still holds the session's cookie, which the page
 * cannot remove. In local storage, since the cookie serves all tabs and outlives this one.
 */
export function rememberUnsentSignOut(): void {
  try {
    window.localStorage.setItem(KEY, "true");
  } catch {
    // Then the session ends by itself.
  }
}

/** Told to the service, or pointless because somebody has signed in since. */
export function forgetUnsentSignOut(): void {
  try {
    window.localStorage.removeItem(KEY);
  } catch {
    // Nothing was kept either.
  }
}

export function isSignOutUnsent(): boolean {
  try {
    return window.localStorage.getItem(KEY) !== null;
  } catch {
    return false;
  }
}
