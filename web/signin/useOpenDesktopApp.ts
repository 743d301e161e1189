import { useCallback, useEffect, useState } from "react";
import { launchScheme } from "../platform/launchScheme";
import { settings } from "../platform/settings";
import type { DesktopHandoffLink, DesktopHandoffPath } from "./desktopHandoffPath";

export function useOpenDesktopApp(path: DesktopHandoffPath, launchOnMount = true) {
  const [isAppInstalled, setIsAppInstalled] = useState(true);

  const open = useCallback(
    async (signal?: AbortSignal) => {
      const link: DesktopHandoffLink = `${settings.desktopScheme}:/${path}`;
      const isTaken = await launchScheme(link, signal);
      if (!signal?.aborted) setIsAppInstalled(isTaken);
    },
    [path],
  );

  useEffect(() => {
    if (!launchOnMount) return;
    const shown = new AbortController();
    // Not at once: a launch can't be taken back, and React may only be repeating the effect.
    queueMicrotask(() => shown.signal.aborted || void open(shown.signal));
    return () => shown.abort();
  }, [launchOnMount, open]);

  return { isAppInstalled, handleOpenDesktopApp: () => void open() };
}
