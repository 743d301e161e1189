import { guestUserAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { fetchSessionUser } from "./fetchSessionUser";
import { authActions } from "./useAuthActions";

/**
 * Finds out who has opened the page: the account of the browser's session, else the tab's guest.
 * After an abort nothing is changed any more, and the answer means nothing.
 */
export async function identifyVisitor(signal: AbortSignal): Promise<"user" | "guest" | null> {
  try {
    const user = await fetchSessionUser(signal);
    if (signal.aborted || !user?.id) return null;
    authActions.setUser(user);
    return "user";
  } catch {
    if (signal.aborted) return null;
    const guest = sharedStore.get(guestUserAtom) ?? authActions.loadGuestFromStorage();
    return guest ? "guest" : null;
  }
}
