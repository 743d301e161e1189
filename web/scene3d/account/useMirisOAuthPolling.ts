import { useEffect, useRef, useState } from "react";
import type { MirisOAuthPoll } from "../../api/mirisApi";
import { mirisApi } from "../../api/mirisApi";
import { delay } from "../../lib/delay";

export const MIRIS_START_FAILED_TEXT = "Failed to start Miris authorization";
/** Failed polls in a row that end an authorization. */
const MIRIS_POLL_FAILURE_LIMIT = 3;
const DEFAULT_INTERVAL_SECONDS = 5;
const LEAST_INTERVAL_SECONDS = 1;
const SLOW_DOWN_SECONDS = 5;

export class MirisOAuthError extends Error {}

/** Completes once the user has allowed the code, and fails with a text for the user. */
export async function awaitMirisAuthorization(
  intervalSeconds: number,
  signal: AbortSignal,
  poll: () => Promise<MirisOAuthPoll> = mirisApi.pollOAuth,
): Promise<void> {
  let interval = intervalSeconds || DEFAULT_INTERVAL_SECONDS;
  let failures = 0;
  for (;;) {
    await delay(Math.max(LEAST_INTERVAL_SECONDS, interval) * 1000, signal);
    const answer = await poll().catch(() => null);
    signal.throwIfAborted();
    if (!answer) {
      failures += 1;
      if (failures === MIRIS_POLL_FAILURE_LIMIT) {
        throw new MirisOAuthError("Failed to complete Miris authorization");
      }
      continue;
    }
    failures = 0;
    if (answer.status === "connected") return;
    if (answer.status === "denied") throw new MirisOAuthError("Miris authorization was denied");
    if (answer.status !== "pending") {
      throw new MirisOAuthError("Miris authorization expired. Please try again.");
    }
    if (answer.error === "slow_down") interval += SLOW_DOWN_SECONDS;
  }
}

interface PollingCallbacks {
  onConnected(): void;
  onError(message: string): void;
}

/** Polls a device authorization, one at a time, for as long as the component is mounted. */
export function useMirisOAuthPolling(callbacks: PollingCallbacks) {
  const [isPolling, setPolling] = useState(false);
  const latest = useRef(callbacks);
  latest.current = callbacks;
  const current = useRef<AbortController | null>(null);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      current.current?.abort();
    };
  }, []);

  const stopPolling = () => {
    current.current?.abort();
    current.current = null;
    setPolling(false);
  };
  return {
    isPolling,
    stopPolling,
    async startPolling(intervalSeconds: number): Promise<void> {
      stopPolling();
      // The code may arrive after the dialog was closed.
      if (!isMounted.current) return;
      const attempt = new AbortController();
      current.current = attempt;
      setPolling(true);
      try {
        await awaitMirisAuthorization(intervalSeconds, attempt.signal);
        stopPolling();
        latest.current.onConnected();
      } catch (error) {
        if (!(error instanceof MirisOAuthError)) return;
        stopPolling();
        latest.current.onError(error.message);
      }
    },
  };
}
