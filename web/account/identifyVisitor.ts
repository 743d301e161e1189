import { guestUserAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { checkSessionBriefly } from "./checkSession";
import { authActions } from "./useAuthActions";

/**
 * Identifies the visitor: the user of the browser's session, else the tab's guest.
 * After an abort no state is changed, and the result is meaningless.
 */
export async function identifyVisitor(signal: AbortSignal): Promise<"user" | "guest" | null> {
  const user = await checkSessionBriefly(signal).catch(() => null);
  if (signal.aborted) return null;
  if (user?.id) {
    authActions.setUser(user);
    return "user";
  }
  return (sharedStore.get(guestUserAtom) ?? authActions.loadGuestFromStorage()) && "guest";
}
