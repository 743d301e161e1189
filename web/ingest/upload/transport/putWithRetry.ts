import { putWithinLimit } from "../../../api/putWithinLimit";
import { backoffMs } from "../../../lib/backoff";
import { errorMessage } from "../../../lib/errorMessage";
import { sessionBearerHeaders } from "../../../platform/sessionBearer";
import { HttpStatusError, retryAsync, StorageUnavailableError } from "./retryAsync";

const ATTEMPTS = 3;

/** Only the service's own API gets the session token, whatever the path of a storage URL contains. */
function isOwnApi(url: string): boolean {
  const { origin, pathname } = new URL(url, window.location.href);
  return origin === window.location.origin && pathname.includes("/api/");
}

const progressListeners = new Set<() => void>();
const notifyUploadProgress = () => {
  for (const listener of progressListeners) listener();
};

/**
 * Calls the listener whenever a PUT begins or has succeeded. Returns the unsubscribe function.
 *
 * @public
 */
export function onUploadProgress(listener: () => void): () => void {
  progressListeners.add(listener);
  return () => void progressListeners.delete(listener);
}

export interface PutOptions {
  signal?: AbortSignal;
  headers?: Record<string, string>;
}

async function putOnce(url: string, blob: Blob, attempt: number, { signal, headers }: PutOptions) {
  notifyUploadProgress();
  let response: Response;
  try {
    response = await putWithinLimit(url, blob, {
      attempt,
      isLastAttempt: attempt === ATTEMPTS - 1,
      headers: {
        "Content-Type": blob.type || "application/octet-stream",
        ...headers,
        ...(isOwnApi(url) && sessionBearerHeaders()),
      },
      signal,
    });
  } catch (cause) {
    signal?.throwIfAborted();
    throw new StorageUnavailableError(errorMessage(cause), { cause });
  }
  if (!response.ok) throw new HttpStatusError(response.status);
  notifyUploadProgress();
}

/** Stores one object. Timeouts, network errors, 408, 429 and 5xx are retried with a jittered backoff. */
export function putWithRetry(url: string, blob: Blob, options: PutOptions = {}): Promise<void> {
  return retryAsync((attempt) => putOnce(url, blob, attempt, options), {
    attempts: ATTEMPTS,
    delayMs: (attempt) => Math.floor(Math.random() * backoffMs(attempt + 1, 500)),
    signal: options.signal,
  });
}
