import { guestUserAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { checkSession, checkSessionBriefly } from "./checkSession";
import { authActions, readStoredGuest } from "./useAuthActions";

/**
 * Identifies the visitor: the user of the browser's session, else the tab's guest.
 * After an abort no state is changed, and the result is meaningless.
 */
export async function identifyVisitor(signal: AbortSignal): Promise<"user" | "guest" | null> {
  // Whoever has signed in since must not be that guest again, only because a new node doesn't know them yet.
  const check = readStoredGuest() ? checkSession : checkSessionBriefly;
  const user = await check(signal).catch(() => null);
  if (signal.aborted) return null;
  if (user?.id) {
    authActions.setUser(user);
    return "user";
  }
  return (sharedStore.get(guestUserAtom) ?? authActions.loadGuestFromStorage()) && "guest";
}
