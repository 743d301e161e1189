import { apiErrorStatus, isApiError } from "../../../api/errors";
import { delay } from "../../../lib/delay";

/** Storage refused a PUT. */
export class HttpStatusError extends Error {
  override readonly name = "HttpStatusError";

  constructor(readonly status: number) {
    super(`Upload failed: ${status}`);
  }
}

/** Storage could not be reached, didn't respond in time, or could not be checked by the service. */
export class StorageUnavailableError extends Error {}

export function errorStatusOf(error: unknown): number | undefined {
  return error instanceof HttpStatusError ? error.status : apiErrorStatus(error);
}

/** No status means that no response arrived. */
export function isRetryableStatus(status: number | undefined): boolean {
  return status === undefined || status >= 500 || status === 408 || status === 429;
}

/** Whether a failure is the network's or a server's, and so says nothing about the file. */
export function isOutage(error: unknown): boolean {
  if (error instanceof StorageUnavailableError) return true;
  return (error instanceof HttpStatusError || isApiError(error)) && isRetryableStatus(errorStatusOf(error));
}

export interface RetryOptions {
  attempts: number;
  /** The wait after a failed attempt; attempts count from 0. */
  delayMs(attempt: number): number;
  shouldRetry?(error: unknown): boolean;
  signal?: AbortSignal;
}

/** Rejects with the last error, or with the signal's reason as soon as it is aborted between attempts. */
export async function retryAsync<Result>(
  step: (attempt: number) => Promise<Result>,
  {
    attempts,
    delayMs,
    shouldRetry = (error) => isRetryableStatus(errorStatusOf(error)),
    signal,
  }: RetryOptions,
): Promise<Result> {
  for (let attempt = 0; ; attempt += 1) {
    signal?.throwIfAborted();
    try {
      return await step(attempt);
    } catch (error) {
      if (attempt + 1 >= attempts || !shouldRetry(error)) throw error;
      await delay(delayMs(attempt), signal);
    }
  }
}
