import { authApi } from "../api/authApi";
import { apiErrorStatus, isPassingFailure } from "../api/errors";
import { outlast, retryWithDelays } from "../lib/retry";
import type { SessionUser } from "../stores/identityState";
import { isSignOutUnsent } from "../stores/unsentSignOut";
import { endServiceSession } from "./endServiceSession";
import { askOutsideSignOut } from "./signingOut";

/** A user who is taken for signed out is sent away from the page they were on. */
const RETRY_DELAYS_MS = [500, 1_500];

/** It answers, but not yet with what it knows: a service that is being renewed is back in a moment. */
const isServiceDown = (error: unknown) => isPassingFailure(error) && apiErrorStatus(error) !== undefined;

/** Returns the session's user. Rejects when signed out, or when there is no network. */
export function fetchSessionUser(signal?: AbortSignal): Promise<SessionUser> {
  return askOutsideSignOut(async () => {
    if (isSignOutUnsent()) {
      await endServiceSession().catch((error: unknown) => {
        // Asking now could bring back the person who has signed out.
        if (isSignOutUnsent()) throw error;
      });
    }
    const ask = () => retryWithDelays(() => authApi.getMe(signal), RETRY_DELAYS_MS, signal, isPassingFailure);
    return outlast(ask, isServiceDown, signal);
  });
}
