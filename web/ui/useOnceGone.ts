import { useEffect, useRef } from "react";

/** Runs the latest task after the component has unmounted; not when React only repeats its effects. */
export function useOnceGone(task: () => void): void {
  const latest = useRef(task);
  latest.current = task;
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
      queueMicrotask(() => {
        if (!isMounted.current) latest.current();
      });
    };
  }, []);
}
