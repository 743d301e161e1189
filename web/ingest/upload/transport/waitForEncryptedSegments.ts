import { delay } from "../../../lib/delay";
import { errorMessage } from "../../../lib/errorMessage";

export interface EncryptedSegmentGate {
  /** Whether the segments at the seek target are encrypted. */
  probe(timeoutMs: number): Promise<boolean>;
  /** Aborted by a newer seek. */
  signal: AbortSignal;
  log(text: string): void;
  timeoutMs?: number;
  pollMs?: number;
  probeTimeoutMs?: number;
}

/**
 * Holds a seek into a protected upload until its encrypted copies exist. It only bounds the wait: a timeout
 * or a failing probe opens it. Rejects only with the signal's reason.
 */
export async function waitForEncryptedSegments({
  probe,
  signal,
  log,
  timeoutMs = 8_000,
  pollMs = 400,
  probeTimeoutMs = 2_500,
}: EncryptedSegmentGate): Promise<void> {
  const startedAt = performance.now();
  const remainingMs = () => startedAt + timeoutMs - performance.now();
  const isOpen = () =>
    probe(Math.max(1, Math.floor(Math.min(probeTimeoutMs, remainingMs())))).catch((error) => {
      signal.throwIfAborted();
      log(`enc-ready probe failed — resolving without gate: ${errorMessage(error)}`);
      return true;
    });

  signal.throwIfAborted();
  while (!(await isOpen())) {
    await delay(Math.min(pollMs, Math.max(0, remainingMs())), signal);
    if (remainingMs() <= 0) {
      log(`enc segment not ready after ${timeoutMs} ms — resolving anyway`);
      break;
    }
  }
  signal.throwIfAborted();
  const heldMs = Math.round(performance.now() - startedAt);
  if (heldMs >= pollMs) log(`enc gate held ${heldMs} ms`);
}
