import { useEffect, useState } from "react";

const LONGEST_MS = 1000;

/**
 * Turns true for good once a video has started, or takes too long to wait for. What is rendered only then doesn't
 * compete with the first frame for the main thread. The wait begins when `isStarting` is true.
 */
export function useStartWait(hasStarted: boolean, isStarting = true): boolean {
  const [isOver, setOver] = useState(false);
  if (hasStarted && !isOver) setOver(true);
  useEffect(() => {
    if (!isStarting) return;
    const timer = setTimeout(() => setOver(true), LONGEST_MS);
    return () => clearTimeout(timer);
  }, [isStarting]);
  return isOver;
}
