import { authApi } from "../api/authApi";
import { apiErrorStatus, isPassingFailure } from "../api/errors";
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
    // A refusal means that the session is no longer there.
    if (apiErrorStatus(error) !== undefined && !isPassingFailure(error)) forgetUnsentSignOut();
    throw error;
  }
}

/** Before a sign-in that leaves the page: what is unsent would otherwise end the new session on the way back. */
export async function settleUnsentSignOut(): Promise<void> {
  await signOutSettled();
  if (!isSignOutUnsent()) return;
  await endServiceSession().catch(() => undefined);
  forgetUnsentSignOut();
}
