import { apiErrorStatus, isApiError } from "../../../api/errors";
import { type RetryOptions, retry } from "../../../lib/retry";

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

/** Unless told otherwise, retries only what `isRetryableStatus`. */
export const retryAsync = <Result>(
  step: (attempt: number) => Promise<Result>,
  { shouldRetry = (error) => isRetryableStatus(errorStatusOf(error)), ...options }: RetryOptions,
): Promise<Result> => retry(step, { shouldRetry, ...options });
