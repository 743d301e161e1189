import { useEffect, useState } from "react";

/**
 * Loads a module once it is needed; `load` must keep its identity. `lazy` would hold the first frame back: React
 * reveals suspended content at most every 300 ms.
 */
export function useOnDemand<Module extends object>(load: () => Promise<Module>, isNeeded: boolean) {
  const [loaded, setLoaded] = useState<Module | Error>();
  useEffect(() => {
    if (isNeeded) load().then(setLoaded, setLoaded);
  }, [load, isNeeded]);
  if (loaded instanceof Error) throw loaded;
  return loaded;
}
