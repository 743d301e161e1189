const RETRY_DELAYS_MS = [1_000, 2_000, 5_000, 10_000] as const;
const LONGEST_DELAY_MS = 10_000;

/** Loads a part of the page, again after each failure. Returns a function that ends the retries. */
export function loadWithRetries<Module>(
  load: () => Promise<Module>,
  onLoaded: (module: Module) => void,
  onFailure: () => void = () => {},
): () => void {
  let retry: ReturnType<typeof setTimeout> | undefined;
  let isEnded = false;
  const attempt = (failures: number) =>
    void load().then(onLoaded, (error: unknown) => {
      console.warn("[loadWithRetries] A part of the page could not be loaded:", error);
      if (isEnded) return;
      onFailure();
      retry = setTimeout(attempt, RETRY_DELAYS_MS[failures] ?? LONGEST_DELAY_MS, failures + 1);
    });
  attempt(0);
  return () => {
    isEnded = true;
    clearTimeout(retry);
  };
}
