import { apiErrorStatus } from "../../../api/errors";
import { isOutage as isServiceOutage, type RetryOptions, retry } from "../../../lib/retry";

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

const isRetryableStatus = (status: number) => status >= 500 || [408, 429].includes(status);

/** Whether the same request may succeed a moment later. */
function isRetryable(error: unknown): boolean {
  if (error instanceof HttpStatusError) return isRetryableStatus(error.status);
  return error instanceof StorageUnavailableError || isServiceOutage(error);
}

/** While nobody may write to a company's own bucket, that refuses each file with a 403, also at a fresh URL. */
export const isRefusedByBucket = (error: unknown): boolean =>
  error instanceof HttpStatusError && error.status === 403;

/** Whether a failure is the network's, a server's or the storage's, and so says nothing about the file. */
export const isOutage = (error: unknown): boolean => isRetryable(error) || isRefusedByBucket(error);

/** Unless told otherwise, retries only what may succeed a moment later. */
export const retryAsync = <Result>(
  step: (attempt: number) => Promise<Result>,
  { shouldRetry = isRetryable, ...options }: RetryOptions,
): Promise<Result> => retry(step, { shouldRetry, ...options });
