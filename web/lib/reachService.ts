/** Asks the page's service for a sign of life, past every cache. Rejects when no response comes in time. */
export const reachService = (timeoutMs: number): Promise<Response> =>
  fetch("/", { method: "HEAD", cache: "no-store", signal: AbortSignal.timeout(timeoutMs) });
