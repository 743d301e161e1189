import { tabStorage } from "./browserStorage";

const SESSION_BEARER_KEY = "tsv-bearer";
const GUEST_MARK_KEY = "tsv-bearer-of-guest";

let sessionBearer = tabStorage.read(SESSION_BEARER_KEY) || null;
let isOfGuest = tabStorage.read(GUEST_MARK_KEY) !== null;
let epoch = 0;

export function getSessionBearer(): string | null {
  return sessionBearer;
}

/** A new bearer in place of one that is held is the same person's, a guest's included. */
export function setSessionBearer(token: string | null | undefined): void {
  sessionBearer = token || null;
  tabStorage.write(SESSION_BEARER_KEY, sessionBearer);
  if (sessionBearer) return;
  epoch += 1;
  isOfGuest = false;
  tabStorage.write(GUEST_MARK_KEY, null);
}

export function setGuestBearer(token: string): void {
  setSessionBearer(token);
  isOfGuest = true;
  tabStorage.write(GUEST_MARK_KEY, "true");
}

export function isGuestBearer(): boolean {
  return isOfGuest;
}

/** Counts how often the bearer was dropped: a request from before must not bring one back. */
export function sessionBearerEpoch(): number {
  return epoch;
}

export function sessionBearerHeaders(): Record<string, string> {
  return sessionBearer ? { Authorization: `Bearer ${sessionBearer}` } : {};
}
