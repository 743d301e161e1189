const SESSION_BEARER_KEY = "tsv-bearer";

let sessionBearer = readStoredBearer();
let epoch = 0;

function readStoredBearer(): string | null {
  try {
    return window.sessionStorage.getItem(SESSION_BEARER_KEY) || null;
  } catch {
    return null;
  }
}

export function getSessionBearer(): string | null {
  return sessionBearer;
}

export function setSessionBearer(token: string | null | undefined): void {
  sessionBearer = token || null;
  if (!sessionBearer) epoch += 1;
  try {
    if (sessionBearer) window.sessionStorage.setItem(SESSION_BEARER_KEY, sessionBearer);
    else window.sessionStorage.removeItem(SESSION_BEARER_KEY);
  } catch {
    // Without storage the bearer holds for the life of the page.
  }
}

/** Counts how often the bearer was dropped: a request from before must not bring one back. */
export function sessionBearerEpoch(): number {
  return epoch;
}

export function sessionBearerHeaders(): Record<string, string> {
  return sessionBearer ? { Authorization: `Bearer ${sessionBearer}` } : {};
}
