import { authApi } from "../api/authApi";
import type { SessionUser } from "../stores/identityState";
import { isSignOutUnsent } from "../stores/unsentSignOut";
import { endServiceSession } from "./endServiceSession";
import { askOutsideSignOut } from "./signingOut";

/** Returns the session's user. Rejects when signed out, or when the request fails. */
export function fetchSessionUser(signal?: AbortSignal): Promise<SessionUser> {
  return askOutsideSignOut(async () => {
    if (isSignOutUnsent()) {
      await endServiceSession().catch((error: unknown) => {
        // Asking now could bring back the person who has signed out.
        if (isSignOutUnsent()) throw error;
      });
    }
    return authApi.getMe(signal);
  });
}
