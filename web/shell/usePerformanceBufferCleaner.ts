import { useEffect } from "react";

const CLEAN_EVERY_MS = 60_000;

function clearPerformanceBuffers(): void {
  performance.clearResourceTimings();
  performance.clearMarks();
  performance.clearMeasures();
}

/** Streaming pages load segments for hours, and the browser notes each of them. */
export function usePerformanceBufferCleaner(): void {
  useEffect(() => {
    const timer = setInterval(() => {
      if (window.requestIdleCallback) window.requestIdleCallback(clearPerformanceBuffers);
      else clearPerformanceBuffers();
    }, CLEAN_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
}
