import { delay } from "./delay";

/** Tries once more after each delay. Rejects with the last failure, or at once when no longer wanted. */
export async function retryWithDelays<Answer>(
  request: () => Promise<Answer>,
  delaysMs: readonly number[],
  signal?: AbortSignal,
  mayPass: (error: unknown) => boolean = () => true,
): Promise<Answer> {
  for (const delayMs of delaysMs) {
    signal?.throwIfAborted();
    try {
      return await request();
    } catch (error) {
      if (!mayPass(error)) throw error;
      await delay(delayMs);
    }
  }
  signal?.throwIfAborted();
  return request();
}
