import { backoffMs, spreadMs } from "./backoff";
import { delay } from "./delay";

export interface RetryOptions {
  /** Unlimited by default. */
  attempts?: number;
  /** The wait after a failed attempt; attempts count from 0. */
  delayMs(attempt: number, error: unknown): number;
  shouldRetry?(error: unknown): boolean;
  signal?: AbortSignal;
}

/** Rejects with the last error, or with the signal's reason as soon as it is aborted between attempts. */
export async function retry<Result>(
  step: (attempt: number) => Promise<Result>,
  { attempts = Infinity, delayMs, shouldRetry = () => true, signal }: RetryOptions,
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    signal?.throwIfAborted();
    let waitMs: number;
    try {
      return await step(attempt);
    } catch (error) {
      if (attempt + 1 >= attempts || !shouldRetry(error)) throw error;
      waitMs = delayMs(attempt, error);
    }
    await delay(waitMs, signal);
  }
}

/** Tries once more after each delay. */
export const retryWithDelays = <Answer>(
  request: () => Promise<Answer>,
  delaysMs: readonly number[],
  signal?: AbortSignal,
  shouldRetry?: (error: unknown) => boolean,
): Promise<Answer> =>
  retry(request, {
    attempts: delaysMs.length + 1,
    delayMs: (attempt) => delaysMs[attempt] ?? 0,
    shouldRetry,
    signal,
  });

/** A failed request that knows what another try would bring. */
export abstract class RequestFailure extends Error {
  /** How long it may take until the same request succeeds; 0 if it never will. */
  abstract get mayPassWithinMs(): number;
  /** No response arrived, as also happens when the page is being left. */
  abstract get isSilent(): boolean;
  /** Whether somebody who has pressed a button should wait for another try. */
  abstract get isWorthWaiting(): boolean;
  /** How long the service asks to wait. */
  abstract get retryAfterMs(): number | undefined;
}

/** Whether the same request may succeed later, without anybody doing anything. */
export const mayPass = (error: unknown): boolean =>
  error instanceof RequestFailure && error.mayPassWithinMs > 0;

/** Whether the service is away, for nobody knows how long. */
export const isOutage = (error: unknown): boolean =>
  error instanceof RequestFailure && error.mayPassWithinMs === Infinity;

// A flow chooses one of these two, in one place: around another retry they would multiply its attempts.

const PRESS_DELAYS_MS = [1_000, 2_000, 3_000];
/** By then a page that is being left is gone, and shows no error. */
const UNLOAD_MS = 1_000;

/** For what somebody has pressed: repeated for some seconds while the service is away. */
export async function retryPress<Answer>(
  request: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  const isWorthWaiting = (error: unknown) => error instanceof RequestFailure && error.isWorthWaiting;
  try {
    return await retryWithDelays(request, PRESS_DELAYS_MS, signal, isWorthWaiting);
  } catch (error) {
    if (error instanceof RequestFailure && error.isSilent) await delay(UNLOAD_MS, signal);
    throw error;
  }
}

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 10_000;
const LONGEST_RETRY_AFTER_MS = 60_000;

/**
 * For what is only read, kept in step or cleaned up at the service: repeated until `signal` aborts, unless the
 * service's answer is final.
 */
export function retryInBackground<Answer>(
  request: () => Promise<Answer>,
  signal: AbortSignal,
): Promise<Answer> {
  /** The first of the failures that pass soon or never. */
  let deniedAt: number | undefined;
  const leftMs = ({ mayPassWithinMs }: RequestFailure) => {
    deniedAt = mayPassWithinMs === Infinity ? undefined : (deniedAt ?? performance.now());
    return mayPassWithinMs - (deniedAt === undefined ? 0 : performance.now() - deniedAt);
  };
  return retry(request, {
    signal,
    shouldRetry: (error) => error instanceof RequestFailure && leftMs(error) > 0,
    delayMs(attempt, error) {
      const failure = error as RequestFailure;
      const pauseMs = spreadMs(backoffMs(attempt + 1, FIRST_PAUSE_MS, LONGEST_PAUSE_MS), Math.random());
      const askedMs = Math.min(failure.retryAfterMs ?? 0, LONGEST_RETRY_AFTER_MS);
      return Math.min(Math.max(pauseMs, askedMs), leftMs(failure));
    },
  });
}
