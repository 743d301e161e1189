import { backoffMs, spreadMs } from "./backoff";
import { delay } from "./delay";

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 10_000;

export interface RetryOptions {
  /** Unlimited by default. */
  attempts?: number;
  /** The wait after a failed attempt; attempts count from 0. */
  delayMs(attempt: number): number;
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
    try {
      return await step(attempt);
    } catch (error) {
      if (attempt + 1 >= attempts || !shouldRetry(error)) throw error;
    }
    await delay(delayMs(attempt), signal);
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

/** Repeats a request, however long the outage lasts, while its failures `mayPass`. */
export const outlast = <Answer>(
  request: () => Promise<Answer>,
  mayPass: (error: unknown) => boolean,
  signal?: AbortSignal,
): Promise<Answer> =>
  retry(request, {
    delayMs: (attempt) => spreadMs(backoffMs(attempt + 1, FIRST_PAUSE_MS, LONGEST_PAUSE_MS), Math.random()),
    shouldRetry: mayPass,
    signal,
  });
