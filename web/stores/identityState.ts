import { atom } from "./sharedStore";

/** The account as the service returns it; fields not named here pass through. */
export interface SessionUser {
  id: string;
  email: string;
  name?: string;
  account_type?: string;
  created_at?: string;
  updated_at?: string;
  [field: string]: unknown;
}

export interface GuestIdentity {
  id: string;
  name: string;
  email?: string;
}

/**
 * Written only by `setUser` and its neighbours in web/account: they keep cookie, reports and media access in
 * step.
 */
export const userCell = atom<SessionUser | null>(null);
export const guestCell = atom<GuestIdentity | null>(null);

export const userAtom = atom((get) => get(userCell));
export const guestUserAtom = atom((get) => get(guestCell));

/** The guest whose session is being created. */
export const awaitedGuestCell = atom<GuestIdentity | null>(null);

/** The guest is known here, and the service has not made their session yet: it would refuse a connection. */
export const isGuestSessionPendingAtom = atom((get) => {
  const awaited = get(awaitedGuestCell);
  return awaited !== null && awaited === get(guestCell);
});

export const currentUserIdAtom = atom((get) => get(userCell)?.id || get(guestCell)?.id || null);

export type CurrentIdentity = (SessionUser & { isGuest: false }) | (GuestIdentity & { isGuest: true });

export const currentIdentityAtom = atom((get): CurrentIdentity | null => {
  const user = get(userCell);
  if (user) return { ...user, isGuest: false };
  const guest = get(guestCell);
  return guest ? { ...guest, isGuest: true } : null;
});
