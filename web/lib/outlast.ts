import { backoffMs } from "./backoff";
import { delay } from "./delay";

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 10_000;

/**
 * Repeats a request, however long the outage lasts, while its failures `mayPass`. Rejects with any other failure, or
 * with the signal's reason.
 */
export async function outlast<Answer>(
  request: () => Promise<Answer>,
  mayPass: (error: unknown) => boolean,
  signal: AbortSignal,
): Promise<Answer> {
  for (let failures = 1; ; failures += 1) {
    signal.throwIfAborted();
    try {
      return await request();
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    await delay(backoffMs(failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS), signal);
  }
}
