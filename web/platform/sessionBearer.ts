const SESSION_BEARER_KEY = "tsv-bearer";
const GUEST_MARK_KEY = "tsv-bearer-of-guest";

function readStored(key: string): string | null {
  try {
    return window.sessionStorage.getItem(key) || null;
  } catch {
    return null;
  }
}

/** Without storage the value holds for the life of the page. */
function store(key: string, value: string | null): void {
  try {
    if (value) window.sessionStorage.setItem(key, value);
    else window.sessionStorage.removeItem(key);
  } catch {
    // Full or forbidden storage.
  }
}

let sessionBearer = readStored(SESSION_BEARER_KEY);
let isOfGuest = readStored(GUEST_MARK_KEY) !== null;
let epoch = 0;

export function getSessionBearer(): string | null {
  return sessionBearer;
}

/** A new bearer in place of one that is held is the same person's, a guest's included. */
export function setSessionBearer(token: string | null | undefined): void {
  sessionBearer = token || null;
  store(SESSION_BEARER_KEY, sessionBearer);
  if (sessionBearer) return;
  epoch += 1;
  isOfGuest = false;
  store(GUEST_MARK_KEY, null);
}

export function setGuestBearer(token: string): void {
  setSessionBearer(token);
  isOfGuest = true;
  store(GUEST_MARK_KEY, "true");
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
