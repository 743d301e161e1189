import { delay } from "./delay";
/** Tries once more after each delay. Rejects with the last failure, or at once when no longer wanted. */
export async function retryWithDelays<Answer>(
  request: () => Promise<Answer>,
  delaysMs: readonly number[],
  signal: AbortSignal,
): Promise<Answer> {
  for (const delayMs of delaysMs) {
    signal.throwIfAborted();
    try {
      return await request();
    } catch {
      await delay(delayMs);
    }
  }
  signal.throwIfAborted();
  return request();
}
