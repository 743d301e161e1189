import { untilAborted } from "../../src/shared/untilAborted";
import { authApi } from "../api/authApi";
import { failureOf } from "../api/errors";
import { isMeetOnSafari } from "../api/requestPlatform";
import { backoffMs, spreadMs } from "../lib/backoff";
import { delay } from "../lib/delay";
import { mayPass } from "../lib/retry";
import { getSessionBearer, isGuestBearer, sessionBearerEpoch } from "../platform/sessionBearer";
import type { SessionUser } from "../stores/identityState";
import { isPresentingAtom } from "../stores/presentation";
import { NEW_NODE_MS } from "../stores/serviceDelays";
import { atom, sharedStore } from "../stores/sharedStore";
import { signedInMark } from "../stores/signedInMark";
import { sendUnsentSignOut } from "./endServiceSession";
import { askOutsideSignOut } from "./signingOut";

/** A node that has just started answers for some seconds as if nobody was signed in. */
const DENIED_DELAYS_MS = [2_000, 6_000];
/** The sign-in page ends what this page presents. So a presenter waits until every node must know the session. */
const PRESENTER_DENIED_DELAYS_MS = [NEW_NODE_MS / 6, NEW_NODE_MS / 3, NEW_NODE_MS / 2];
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 10_000;
/** Somebody new gets the sign-in page also while the service is away. */
const NEWCOMER_MS = 2_000;
const SILENT_AFTER_MS = 10_000;

interface SessionCheck {
  user: Promise<SessionUser | null>;
  /** Resolves when the service has denied the session twice, and is asked once more. */
  doubted: Promise<null>;
  callers: number;
  ending: AbortController;
}

let running: SessionCheck | undefined;
let askNow = (): void => {};
let silence: ReturnType<typeof setTimeout> | undefined;

const isSilentCell = atom(false);

/** For some time the service has not said who is signed in. The page goes on asking. */
export const isSessionCheckSilentAtom = atom((get) => get(isSilentCell));

/** For somebody who doesn't want to wait for the next attempt. */
export function askForSessionNow(): void {
  watchSilence();
  askNow();
}

function watchSilence(): void {
  endSilence();
  silence = setTimeout(() => sharedStore.set(isSilentCell, true), SILENT_AFTER_MS);
}

function endSilence(): void {
  clearTimeout(silence);
  sharedStore.set(isSilentCell, false);
}

/** Without cookies a session ends with its tab, and the mark says nothing about the next one. */
const isSignedInHere = () =>
  (signedInMark.isSet() && !isMeetOnSafari()) || (getSessionBearer() !== null && !isGuestBearer());

/**
 * Asks the service who is signed in; null when nobody is. Waits for a service that is away. Where nobody was signed in
 * before, it rejects after two seconds instead. All callers share one request.
 */
export const checkSession = (signal?: AbortSignal) => joinCheck(({ user }) => user, signal);

/**
 * For a page that has nothing to lose yet: whoever is probably signed out gets the sign-in page soon. That page goes on
 * asking (`useExistingSession`).
 */
export const checkSessionBriefly = (signal?: AbortSignal) =>
  joinCheck(({ user, doubted }) => Promise.race([user, doubted]), signal);

async function joinCheck(
  resultOf: (check: SessionCheck) => Promise<SessionUser | null>,
  signal: AbortSignal | undefined,
): Promise<SessionUser | null> {
  signal?.throwIfAborted();
  running ??= startCheck();
  const check = running;
  check.callers += 1;
  try {
    return await untilAborted(resultOf(check), signal);
  } finally {
    check.callers -= 1;
    if (check.callers === 0) {
      check.ending.abort();
      running = undefined;
      endSilence();
    }
  }
}

function startCheck(): SessionCheck {
  const ending = new AbortController();
  watchSilence();
  let doubt = () => {};
  const doubted = new Promise<null>((resolve) => {
    doubt = () => resolve(null);
  });
  return { user: askUntilAnswered(ending.signal, doubt), doubted, callers: 0, ending };
}

async function askUntilAnswered(signal: AbortSignal, doubt: () => void): Promise<SessionUser | null> {
  const startedAt = performance.now();
  let denials = 0;
  let failures = 0;
  for (;;) {
    const epoch = sessionBearerEpoch();
    const { user, error } = await askOnce(signal).then(
      (found) => ({ user: found, error: undefined }),
      (failure: unknown) => ({ user: undefined, error: failure }),
    );
    signal.throwIfAborted();
    // Somebody has signed in or out meanwhile.
    if (epoch !== sessionBearerEpoch()) continue;
    if (user) return user;

    const failure = failureOf(error);
    if (failure === "unauthorized" || failure === "refused") {
      const delaysMs = sharedStore.get(isPresentingAtom) ? PRESENTER_DENIED_DELAYS_MS : DENIED_DELAYS_MS;
      const delayMs = isSignedInHere() ? delaysMs[denials] : undefined;
      if (delayMs === undefined) {
        signedInMark.remove();
        return null;
      }
      denials += 1;
      if (denials > 1) doubt();
      await delay(delayMs, signal);
      continue;
    }
    failures += 1;
    const pauseMs = spreadMs(backoffMs(failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS), Math.random());
    const isOver = !isSignedInHere() && performance.now() + pauseMs - startedAt > NEWCOMER_MS;
    if (isOver || !mayPass(error)) throw error;
    await Promise.race([delay(pauseMs, signal), new Promise<void>((resolve) => (askNow = resolve))]);
  }
}

function askOnce(signal: AbortSignal): Promise<SessionUser> {
  return askOutsideSignOut(async () => {
    await sendUnsentSignOut();
    return authApi.getMe(signal);
  });
}
