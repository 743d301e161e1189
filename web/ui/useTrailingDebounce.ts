import { useCallback, useEffect, useRef } from "react";

/** Calls back once nobody has called for a while, with what the last call was given. */
export function useTrailingDebounce<Given extends unknown[]>(
  callback: (...given: Given) => void,
  delayMs: number,
): (...given: Given) => void {
  const latest = useRef(callback);
  latest.current = callback;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return useCallback(
    (...given) => {
      clearTimeout(timer.current);
      timer.current = setTimeout(() => latest.current(...given), delayMs);
    },
    [delayMs],
  );
}
