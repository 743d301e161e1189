import { authApi } from "../api/authApi";
import type { SessionUser } from "../stores/identityState";
import { isSignOutUnsent } from "../stores/unsentSignOut";
import { endServiceSession } from "./endServiceSession";
import { askOutsideSignOut } from "./signingOut";

/** The account of the browser's session. Rejects when nobody is signed in, or when it cannot be known. */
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
