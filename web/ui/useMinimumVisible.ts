import { useLayoutEffect, useRef, useState } from "react";

const MINIMUM_VISIBLE_MS = 600;

/** True for the rest of the 600 ms after a busy state that ended sooner, so that its label can be read. */
export function useMinimumVisible(busy: boolean): boolean {
  const [held, setHeld] = useState(false);
  const busySince = useRef<number | null>(null);

  // Before the paint: the label would otherwise change for one frame.
  useLayoutEffect(() => {
    if (busy) {
      busySince.current = Date.now();
      setHeld(false);
      return;
    }
    if (busySince.current === null) return;
    const restMs = busySince.current + MINIMUM_VISIBLE_MS - Date.now();
    setHeld(restMs > 0);
    if (restMs <= 0) return;
    const timer = setTimeout(() => setHeld(false), restMs);
    return () => clearTimeout(timer);
  }, [busy]);

  return held;
}
