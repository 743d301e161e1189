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

/** Whether a failure is the network's or a server's, and so says nothing about the file. */
export function isOutage(error: unknown): boolean {
  if (error instanceof StorageUnavailableError) return true;
  if (error instanceof HttpStatusError) return error.status >= 500 || [408, 429].includes(error.status);
  return isServiceOutage(error);
}

/** Unless told otherwise, retries only after an outage. */
export const retryAsync = <Result>(
  step: (attempt: number) => Promise<Result>,
  { shouldRetry = isOutage, ...options }: RetryOptions,
): Promise<Result> => retry(step, { shouldRetry, ...options });
