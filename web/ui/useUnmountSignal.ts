import { useCallback, useEffect, useState } from "react";

/** Returns a function for the signal that aborts when the component unmounts: for what comes after an `await`. */
export function useUnmountSignal(): () => AbortSignal {
  const [mounted] = useState(() => ({ current: new AbortController() }));
  useEffect(() => {
    // While one works on the code, React also runs a clean-up when the component stays.
    if (mounted.current.signal.aborted) mounted.current = new AbortController();
    return () => mounted.current.abort();
  }, [mounted]);
  return useCallback(() => mounted.current.signal, [mounted]);
}
