import { useCallback, useEffect } from "react";
import { launchScheme } from "../platform/launchScheme";
import { settings } from "../platform/settings";

/** Opens the app now, and returns the function that does so again. */
export function useOpenDesktopApp(path: string): () => void {
  const open = useCallback(() => launchScheme(`${settings.desktopScheme}:/${path}`), [path]);

  useEffect(() => {
    let isShown = true;
    // Not at once: a launch can't be taken back, and React may only be repeating the effect.
    queueMicrotask(() => isShown && open());
    return () => {
      isShown = false;
    };
  }, [open]);

  return open;
}
