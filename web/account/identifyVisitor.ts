import { guestUserAtom, type SessionUser } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { checkSession, checkSessionBriefly } from "./checkSession";
import { authActions, readStoredGuest } from "./useAuthActions";

async function askWhoIsSignedIn(signal: AbortSignal): Promise<SessionUser> {
  // Whoever has signed in since must not be that guest again, only because a new node doesn't know them yet.
  const check = readStoredGuest() ? checkSession : checkSessionBriefly;
  const user = await check(signal);
  if (!user?.id) throw new Error("No authenticated user");
  return user;
}

/**
 * Identifies the visitor: the user of the browser's session, else the tab's guest.
 * After an abort no state is changed, and the result is meaningless.
 */
export async function identifyVisitor(signal: AbortSignal): Promise<"user" | "guest" | null> {
  const user = await askWhoIsSignedIn(signal).catch(() => null);
  if (signal.aborted) return null;
  if (user) {
    authActions.setUser(user);
    return "user";
  }
  return (sharedStore.get(guestUserAtom) ?? authActions.loadGuestFromStorage()) && "guest";
}
