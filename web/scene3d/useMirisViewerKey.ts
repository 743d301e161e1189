import { useEffect, useReducer, useState } from "react";
import { apiErrorMessage } from "../api/errors";
import { type MirisViewerKey, mirisApi } from "../api/mirisApi";
import { errorMessage } from "../lib/errorMessage";
import { retry, retryInBackground } from "../lib/retry";
import { onMissedEvents } from "../realtime/socket";
import { NEW_NODE_MS } from "../stores/serviceDelays";

interface ViewerKeyState {
  viewerKey: string | null;
  /** The asset that the key opens. */
  assetId: string | null;
  error: string | null;
  loading: boolean;
}

const REFUSED_PAUSE_MS = 2_000;

/** A node that has just started refuses the keys of presentations that it doesn't know yet. */
function getViewerKey(roomId: string, signal: AbortSignal): Promise<MirisViewerKey> {
  const startedAt = performance.now();
  return retry(() => retryInBackground(() => mirisApi.getViewerKey(roomId), signal), {
    shouldRetry: () => performance.now() - startedAt < NEW_NODE_MS,
    delayMs: () => REFUSED_PAUSE_MS,
    signal,
  });
}

const NONE: ViewerKeyState = { viewerKey: null, assetId: null, error: null, loading: false };

/** The key to the 3D scene that is presented in a room. */
export function useMirisViewerKey(roomId: string | null, enabled = true) {
  const [state, setState] = useState(NONE);
  const [attempt, askAgain] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: somebody wants another attempt
  useEffect(() => {
    if (!roomId || !enabled) {
      setState(NONE);
      return;
    }
    let request = new AbortController();
    const ask = () => {
      request.abort();
      request = new AbortController();
      const { signal } = request;
      setState((held) => ({ ...held, error: null, loading: true }));
      getViewerKey(roomId, signal).then(
        (key) => {
          if (signal.aborted) return;
          stopAsking();
          setState({ ...NONE, ...key });
        },
        (failure: unknown) => {
          if (signal.aborted) return;
          const error = apiErrorMessage(failure) ?? errorMessage(failure, "Failed to load Miris viewer key");
          console.warn("[useMirisViewerKey]", error);
          setState({ ...NONE, error });
        },
      );
    };
    // During an outage the key is refused.
    const stopAsking = onMissedEvents(ask);
    ask();
    return () => {
      stopAsking();
      request.abort();
    };
  }, [roomId, enabled, attempt]);
  return { ...state, askAgain };
}
