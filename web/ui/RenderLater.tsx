import { type ReactNode, useDeferredValue, useEffect, useState } from "react";

const LATEST_MS = 1000;

/** Renders its children at low priority, after urgent updates and without blocking input. */
export function RenderLater({ children }: { children: ReactNode }) {
  const isTurn = useDeferredValue(true, false);
  // On a page that is always busy, the deferred render would never run.
  const [isOverdue, setOverdue] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setOverdue, LATEST_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return isTurn || isOverdue ? children : null;
}
