import { isDevHost } from "../platform/devHost";

/** Smaller objects measure latency rather than bandwidth. */
const MIN_SAMPLE_BYTES = 65_536;
const SAMPLE_WEIGHT = 0.3;
const TIMEOUT_FACTOR = 4;
const MIN_TIMEOUT_MS = 8_000;
const UNMEASURED_MIN_TIMEOUT_MS = 30_000;
const UNMEASURED_BYTES_PER_MS = 64;

let bytesPerMs: number | undefined;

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

export interface PutRequest {
  headers: Record<string, string>;
  signal?: AbortSignal;
  /** Counted from 0; each may take twice as long as the one before. */
  attempt: number;
  isLastAttempt: boolean;
}

/** Sends one PUT. Rejects with a "TimeoutError" when it takes much longer than this uplink has needed so far. */
export async function putWithinLimit(
  url: string,
  body: Blob,
  { headers, signal, attempt, isLastAttempt }: PutRequest,
): Promise<Response> {
  const request = new AbortController();
  const abort = () => request.abort(signal?.reason);
  signal?.addEventListener("abort", abort);
  const timeoutMs = putTimeoutMs(body.size, attempt);
  const timer = setTimeout(() => {
    if (timeoutMs < (isDevHost() ? 120_000 : 30_000)) {
      console.warn(
        `[HLS] upload stalled: ${body.size} B still pending after ${timeoutMs} ms — retrying on a new request`,
      );
    }
    // Only successes are measured: after a sharp drop in bandwidth the estimate would time out every PUT for good.
    if (isLastAttempt) bytesPerMs = undefined;
    request.abort(new DOMException(`upload timeout (${timeoutMs}ms)`, "TimeoutError"));
  }, timeoutMs);
  const startedAt = performance.now();
  try {
    signal?.throwIfAborted();
    const response = await fetch(url, { method: "PUT", body, headers, signal: request.signal });
    if (response.ok) recordThroughput(body.size, performance.now() - startedAt);
    return response;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}
