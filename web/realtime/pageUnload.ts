/** A navigation that really leaves has replaced the page by then, or does so with an event of its own. */
const STILL_HERE_MS = 1_000;

export interface PageUnloadWatch {
  isUnloading(): boolean;
}

/**
 * Browsers announce an unload also for downloads and for links into another application, and then the page
 * lives on. So an announcement counts for a moment only; `onLeave` waits for the page to go.
 */
export function watchPageUnload(
  { onLeave, onReturn, signal }: { onLeave: () => void; onReturn?: () => void; signal?: AbortSignal },
  page: Pick<Window, "addEventListener"> | undefined = typeof window === "undefined" ? undefined : window,
): PageUnloadWatch {
  let isUnloading = false;
  let hasLeft = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const on = (event: string, listener: () => void) => page?.addEventListener(event, listener, { signal });

  on("beforeunload", () => {
    isUnloading = true;
    clearTimeout(timer);
    timer = setTimeout(() => {
      isUnloading = hasLeft;
    }, STILL_HERE_MS);
  });
  on("pagehide", () => {
    isUnloading = true;
    hasLeft = true;
    onLeave();
  });
  // Also sent when a page is first shown, which is no return.
  on("pageshow", () => {
    if (!hasLeft) return;
    isUnloading = false;
    hasLeft = false;
    onReturn?.();
  });
  return { isUnloading: () => isUnloading };
}
