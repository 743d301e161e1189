import { useEffect, useState } from "react";
import { apiErrorMessage } from "../api/errors";
import { mirisApi } from "../api/mirisApi";
import { errorMessage } from "../lib/errorMessage";
import { retryInBackground } from "../lib/retry";

interface ViewerKeyState {
  viewerKey: string | null;
  /** The asset that the key opens. */
  assetId: string | null;
  error: string | null;
  loading: boolean;
}

const NONE: ViewerKeyState = { viewerKey: null, assetId: null, error: null, loading: false };

/** The key to the 3D scene that is presented in a room. */
export function useMirisViewerKey(roomId: string | null, enabled: boolean): ViewerKeyState {
  const [state, setState] = useState(NONE);
  useEffect(() => {
    if (!roomId || !enabled) {
      setState(NONE);
      return;
    }
    const wanted = new AbortController();
    const { signal } = wanted;
    const settle = (next: Partial<ViewerKeyState>) => {
      if (!signal.aborted) setState({ ...NONE, ...next });
    };
    setState((held) => ({ ...held, error: null, loading: true }));
    retryInBackground(() => mirisApi.getViewerKey(roomId), signal).then(settle, (failure: unknown) => {
      if (signal.aborted) return;
      const error = apiErrorMessage(failure) ?? errorMessage(failure, "Failed to load Miris viewer key");
      console.warn("[useMirisViewerKey]", error);
      settle({ error });
    });
    return () => wanted.abort();
  }, [roomId, enabled]);
  return state;
}
