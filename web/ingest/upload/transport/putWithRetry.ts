import { backoffMs } from "../../../lib/backoff";
import { errorMessage } from "../../../lib/errorMessage";
import { isDevHost } from "../../../platform/devHost";
import { sessionBearerHeaders } from "../../../platform/sessionBearer";
import { HttpStatusError, retryAsync, StorageUnavailableError } from "./retryAsync";

const ATTEMPTS = 3;
/** Smaller objects measure latency rather than bandwidth. */
const MIN_SAMPLE_BYTES = 65_536;
const SAMPLE_WEIGHT = 0.3;
const TIMEOUT_FACTOR = 4;
const MIN_TIMEOUT_MS = 8_000;
const UNMEASURED_MIN_TIMEOUT_MS = 30_000;
const UNMEASURED_BYTES_PER_MS = 64;

let bytesPerMs: number | undefined;
const progressListeners = new Set<() => void>();

/** The listener is called when a PUT attempt starts and when one succeeds. Returns the unsubscribe function. */
export function onUploadProgress(listener: () => void): () => void {
  progressListeners.add(listener);
  return () => void progressListeners.delete(listener);
}

function notifyUploadProgress(): void {
  for (const listener of progressListeners) listener();
}

/** Grows with the size, or a slow uplink would never finish a segment. */
function putTimeoutMs(bytes: number, attempt: number): number {
  const firstMs = bytesPerMs
    ? Math.max(MIN_TIMEOUT_MS, (TIMEOUT_FACTOR * bytes) / bytesPerMs)
    : Math.max(UNMEASURED_MIN_TIMEOUT_MS, bytes / UNMEASURED_BYTES_PER_MS);
  return Math.round(firstMs * 2 ** attempt);
}

function recordThroughput(bytes: number, elapsedMs: number): void {
  if (bytes < MIN_SAMPLE_BYTES) return;
  const sample = bytes / Math.max(1, elapsedMs);
  bytesPerMs = bytesPerMs === undefined ? sample : bytesPerMs + SAMPLE_WEIGHT * (sample - bytesPerMs);
}

/** Only the service's own API gets the session token, whatever the path of a storage URL contains. */
function isOwnApi(url: string): boolean {
  const { origin, pathname } = new URL(url, window.location.href);
  return origin === window.location.origin && pathname.includes("/api/");
}

export interface PutOptions {
  signal?: AbortSignal;
  headers?: Record<string, string>;
}

async function putOnce(url: string, blob: Blob, attempt: number, { signal, headers }: PutOptions) {
  const request = new AbortController();
  const abort = () => request.abort(signal?.reason);
  signal?.addEventListener("abort", abort);
  const timeoutMs = putTimeoutMs(blob.size, attempt);
  const timer = setTimeout(() => {
    if (timeoutMs < (isDevHost() ? 120_000 : 30_000)) {
      console.warn(
        `[HLS] upload stalled: ${blob.size} B still pending after ${timeoutMs} ms — retrying on a new request`,
      );
    }
    // Only successes are measured: after a sharp drop in bandwidth the estimate would time out every PUT for good.
    if (attempt === ATTEMPTS - 1) bytesPerMs = undefined;
    request.abort(new DOMException(`upload timeout (${timeoutMs}ms)`, "TimeoutError"));
  }, timeoutMs);
  const startedAt = performance.now();
  notifyUploadProgress();

  let response: Response;
  try {
    response = await fetch(url, {
      method: "PUT",
      body: blob,
      headers: {
        "Content-Type": blob.type || "application/octet-stream",
        ...headers,
        ...(isOwnApi(url) && sessionBearerHeaders()),
      },
      signal: request.signal,
    });
  } catch (cause) {
    signal?.throwIfAborted();
    throw new StorageUnavailableError(errorMessage(cause), { cause });
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
  if (!response.ok) throw new HttpStatusError(response.status);
  recordThroughput(blob.size, performance.now() - startedAt);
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
