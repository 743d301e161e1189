/** A navigation that really leaves has replaced the page by then. */
const STILL_HERE_MS = 1_000;

export interface PageUnloadWatch {
  isUnloading(): boolean;
}

/**
 * Browsers announce an unload also for downloads and for links into another application, and then the page
 * lives on. So each announcement counts until the page is seen to have stayed.
 */
export function watchPageUnload(
  { onLeave, onStay }: { onLeave: () => void; onStay: () => void },
  page: Pick<Window, "addEventListener"> | undefined = typeof window === "undefined" ? undefined : window,
): PageUnloadWatch {
  let isUnloading = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const leave = () => {
    clearTimeout(timer);
    isUnloading = true;
    onLeave();
  };
  const stay = () => {
    clearTimeout(timer);
    if (!isUnloading) return;
    isUnloading = false;
    onStay();
  };

  page?.addEventListener("beforeunload", () => {
    leave();
    timer = setTimeout(stay, STILL_HERE_MS);
  });
  // A slow navigation outlasts the timer; this event comes only when the page really goes.
  page?.addEventListener("pagehide", leave);
  page?.addEventListener("pageshow", stay);
  return { isUnloading: () => isUnloading };
}
