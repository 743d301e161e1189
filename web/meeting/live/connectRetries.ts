import { backoffMs, spreadMs } from "../../lib/backoff";

/** Of the viewer, to reach a room: a live or a buffered one. */
export const DAM_RETRY_CONSTANTS = { maxAttempts: 5, firstDelayMs: 2_000, longestDelayMs: 30_000 };
const SHORTEST_WAIT_MS = 100;

export interface ConnectRetryEntry {
  attempts: number;
  /** Of `performance.now()`; never, for a room that was refused to this viewer or is gone from the gateway. */
  nextRetryAt: number;
}

/** Only the viewer's own "Try again" asks anew. */
export const REFUSED: ConnectRetryEntry = { attempts: 0, nextRetryAt: Number.POSITIVE_INFINITY };

export const GIVEN_UP: ConnectRetryEntry = {
  attempts: DAM_RETRY_CONSTANTS.maxAttempts,
  nextRetryAt: Number.POSITIVE_INFINITY,
};

/** `random` is between 0 and 1: a gateway that restarts loses all its viewers at once. */
export function afterFailure(
  entry: ConnectRetryEntry | undefined,
  now: number,
  random: number,
): ConnectRetryEntry {
  const { maxAttempts, firstDelayMs, longestDelayMs } = DAM_RETRY_CONSTANTS;
  const attempts = Math.min((entry?.attempts ?? 0) + 1, maxAttempts);
  const waitMs = spreadMs(backoffMs(attempts, firstDelayMs, longestDelayMs), random);
  return { attempts, nextRetryAt: now + waitMs };
}

/** The viewer reads that the room can't be reached. It is still tried now and then: its presenter may come back. */
export const isGivenUp = (entry: ConnectRetryEntry | undefined): boolean =>
  (entry?.attempts ?? 0) >= DAM_RETRY_CONSTANTS.maxAttempts;

export const mayConnect = (entry: ConnectRetryEntry | undefined, now: number): boolean =>
  !entry || entry.nextRetryAt <= now;

/** How long until the room may be tried again; nothing when it never is by itself. */
export function waitUntilRetry(entry: ConnectRetryEntry | undefined, now: number): number | undefined {
  if (!entry) return SHORTEST_WAIT_MS;
  if (entry.nextRetryAt === Number.POSITIVE_INFINITY) return undefined;
  return Math.max(SHORTEST_WAIT_MS, entry.nextRetryAt - now);
}
