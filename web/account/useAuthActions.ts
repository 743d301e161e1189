import { mixpanelService } from "../analytics/service";
import { authApi } from "../api/authApi";
import { failureOf } from "../api/errors";
import { setViewerIdParam, writeViewerCookie } from "../api/viewerParams";
import { retryInBackground } from "../lib/retry";
import { tabStorage } from "../platform/browserStorage";
import { setReportContext, setReportUser } from "../platform/crashReports";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { isGuestBearer, setSessionBearer } from "../platform/sessionBearer";
import {
  awaitedGuestCell,
  type GuestIdentity,
  guestCell,
  type SessionUser,
  userCell,
} from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { signedInMark } from "../stores/signedInMark";
import { sendUnsentSignOut } from "./endServiceSession";

export const GUEST_INFO_KEY = "guest-info";

function setViewer(id: string | null): void {
  writeViewerCookie(id);
  setViewerIdParam(id);
}

export function readStoredGuest(): GuestIdentity | null {
  try {
    const stored: unknown = JSON.parse(tabStorage.read(GUEST_INFO_KEY) ?? "null");
    const id = (stored as GuestIdentity | null)?.id;
    return typeof id === "string" && id ? (stored as GuestIdentity) : null;
  } catch {
    return null;
  }
}

function storeGuest(guest: GuestIdentity | null): void {
  tabStorage.write(GUEST_INFO_KEY, guest && JSON.stringify(guest));
}

export function setCrashReportUser(user: SessionUser | null): void {
  const identity = user && { id: user.id, email: user.email, username: user.name };
  setReportUser(identity);
  setReportContext("user_details", user && { created_at: user.created_at, updated_at: user.updated_at });
  // An older desktop app may lack this call, and the page doesn't depend on it.
  void getDesktopBridge()
    ?.sentry?.setUser?.(identity)
    .catch(() => undefined);
}

/** The guest whose session is being requested. */
let opening: { guest: GuestIdentity; isLetIn: Promise<boolean> } | null = null;

/**
 * A guest can't join without a session, so a temporary failure is retried for as long as they stay. Resolves with
 * false when the service doesn't let them in.
 */
function openGuestSession(guest: GuestIdentity): Promise<boolean> {
  const visit = new AbortController();
  const stopWatching = sharedStore.sub(guestCell, () => {
    if (sharedStore.get(guestCell) !== guest) visit.abort();
  });
  const { id, name, email } = guest;
  const request = async () => {
    try {
      await sendUnsentSignOut();
      await authApi.loginAsGuest({ name, email, guestId: id });
    } catch (error) {
      console.error("[guest] failed to mint guest session", error);
      throw error;
    }
  };
  const isLetIn = retryInBackground(request, visit.signal)
    .then(
      () => true,
      (error: unknown) => {
        const failure = failureOf(error);
        // Meanwhile they may have signed in.
        return visit.signal.aborted || (failure !== "unauthorized" && failure !== "refused");
      },
    )
    .finally(() => {
      stopWatching();
      if (opening?.guest === guest) opening = null;
      sharedStore.set(awaitedGuestCell, (awaited) => (awaited === guest ? null : awaited));
    });
  opening = { guest, isLetIn };
  return isLetIn;
}

/** The only writers of the identity: each keeps reports, analytics, media access and storage in step. */
export const authActions = {
  setUser(user: SessionUser | null): void {
    sharedStore.set(userCell, user);
    if (!user) {
      setCrashReportUser(null);
      mixpanelService.clearIdentity("user");
      setViewer(null);
      return;
    }
    signedInMark.set();
    // After a provider sign-in the page returns with the cookie, while the guest's bearer token is still stored.
    if (isGuestBearer()) setSessionBearer(null);
    const { id, email, name, account_type: accountType } = user;
    mixpanelService.identify(id, { email, name, $email: email, accountType, isGuest: false });
    const formerGuest = readStoredGuest();
    if (formerGuest) {
      mixpanelService.setUserProperties({ previous_guest_id: formerGuest.id, wasGuest: true });
    }
    setCrashReportUser(user);
    setViewer(id);
    sharedStore.set(guestCell, null);
  },

  setGuest(guest: GuestIdentity | null): void {
    sharedStore.set(guestCell, guest);
    storeGuest(guest);
    if (!guest) {
      mixpanelService.clearIdentity("guest");
      setViewer(null);
      return;
    }
    const { id, name, email } = guest;
    sharedStore.set(userCell, null);
    setViewer(id);
    mixpanelService.identify(id, { name, email, $email: email, isGuest: true, guest_id: id });
    sharedStore.set(awaitedGuestCell, guest);
    void openGuestSession(guest);
  },

  /** The service doesn't know the tab's guest any more, as after a night. False: their access has ended. */
  async renewGuestSession(): Promise<boolean> {
    const guest = sharedStore.get(guestCell);
    if (!guest) return true;
    return opening?.guest === guest ? opening.isLetIn : openGuestSession(guest);
  },

  clearAllAuth(): void {
    signedInMark.remove();
    sharedStore.set(userCell, null);
    sharedStore.set(guestCell, null);
    setCrashReportUser(null);
    mixpanelService.clearIdentity();
    storeGuest(null);
    setViewer(null);
  },

  /** Media that the former guest has open goes on under their id. */
  clearGuest(): void {
    sharedStore.set(guestCell, null);
    storeGuest(null);
    mixpanelService.clearIdentity("guest");
  },

  clearUser(): void {
    sharedStore.set(userCell, null);
    setCrashReportUser(null);
    mixpanelService.clearIdentity("user");
  },

  /** A guest lasts as long as the tab; their session at the service is made anew. */
  loadGuestFromStorage(): GuestIdentity | null {
    const guest = readStoredGuest();
    if (guest) authActions.setGuest(guest);
    return guest;
  },
} as const;

export function useAuthActions(): typeof authActions {
  return authActions;
}
