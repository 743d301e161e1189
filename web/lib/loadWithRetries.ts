import { backoffMs } from "./backoff";

const FIRST_DELAY_MS = 1_000;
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
      retry = setTimeout(attempt, backoffMs(failures, FIRST_DELAY_MS, LONGEST_DELAY_MS), failures + 1);
    });
  attempt(1);
  return () => {
    isEnded = true;
    clearTimeout(retry);
  };
}
