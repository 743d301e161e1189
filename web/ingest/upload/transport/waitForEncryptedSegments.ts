import { delay } from "../../../lib/delay";
import { errorMessage } from "../../../lib/errorMessage";

const TIMEOUT_MS = 8_000;
const POLL_MS = 400;
const PROBE_TIMEOUT_MS = 2_500;

export interface EncryptedSegmentGate {
  /** Whether the segments at the seek target are encrypted. */
  probe(timeoutMs: number): Promise<boolean>;
  /** Aborted by a newer seek. */
  signal: AbortSignal;
  log(text: string): void;
}

/**
 * Holds a seek into a protected upload until its encrypted copies exist. It only bounds the wait: a timeout
 * or a failing probe opens it. Rejects only with the signal's reason.
 */
export async function waitForEncryptedSegments({ probe, signal, log }: EncryptedSegmentGate): Promise<void> {
  const startedAt = performance.now();
  const remainingMs = () => startedAt + TIMEOUT_MS - performance.now();
  const isOpen = () =>
    probe(Math.max(1, Math.floor(Math.min(PROBE_TIMEOUT_MS, remainingMs())))).catch((error) => {
      signal.throwIfAborted();
      log(`enc-ready probe failed — resolving without gate: ${errorMessage(error)}`);
      return true;
    });

  signal.throwIfAborted();
  while (!(await isOpen())) {
    await delay(Math.min(POLL_MS, Math.max(0, remainingMs())), signal);
    if (remainingMs() <= 0) {
      log(`enc segment not ready after ${TIMEOUT_MS} ms — resolving anyway`);
      break;
    }
  }
  signal.throwIfAborted();
  const heldMs = Math.round(performance.now() - startedAt);
  if (heldMs >= POLL_MS) log(`enc gate held ${heldMs} ms`);
}
