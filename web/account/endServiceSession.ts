import { authApi } from "../api/authApi";
import { failureOf } from "../api/errors";
import { forgetUnsentSignOut, isSignOutUnsent, rememberUnsentSignOut } from "../stores/unsentSignOut";
import { signOutSettled } from "./signingOut";

/** Ends the session at the service: at once, or before the next request that asks who is signed in. */
export async function endServiceSession(credentials?: Record<string, string>): Promise<void> {
  // Remembered until the response: the page may be gone before it arrives.
  rememberUnsentSignOut();
  try {
    await authApi.logout(credentials);
    forgetUnsentSignOut();
  } catch (error) {
    // Refused by the service itself: the session is no longer there.
    const failure = failureOf(error);
    if (failure === "unauthorized" || failure === "refused" || failure === "gone") forgetUnsentSignOut();
    throw error;
  }
}

/**
 * Before a request to which the browser's cookie would still answer for the former user. Rejects while the service
 * hasn't heard of the sign-out.
 */
export async function sendUnsentSignOut(): Promise<void> {
  if (!isSignOutUnsent()) return;
  await endServiceSession().catch((error: unknown) => {
    if (isSignOutUnsent()) throw error;
  });
}

/** Before a sign-in that leaves the page: what is unsent would otherwise end the new session on the way back. */
export async function settleUnsentSignOut(): Promise<void> {
  await signOutSettled();
  if (!isSignOutUnsent()) return;
  await endServiceSession().catch(() => undefined);
  forgetUnsentSignOut();
}
