import { backoffMs } from "./backoff";
import { reachService } from "./reachService";

const FIRST_DELAY_MS = 1_000;
const LONGEST_DELAY_MS = 10_000;
/** Until then a page has its scripts fresh from the service, and what its first view needs must not wait. */
const FIRST_VIEW_MS = 10_000;

const loadedParts = new WeakMap<() => Promise<unknown>, unknown>();

/**
 * Firefox never asks again for a module that could not be loaded, nor for one that imports it, until the page is
 * reloaded. There the service has to respond first. Chromium loads such a module anew. What was loaded ahead needs no
 * network.
 */
export async function loadWhenReachable<Module>(load: () => Promise<Module>): Promise<Module> {
  const isChromium = navigator.userAgent.includes("Chrome/");
  if (!isChromium && !loadedParts.has(load) && performance.now() > FIRST_VIEW_MS) {
    const { status } = await reachService(LONGEST_DELAY_MS);
    if (status >= 500) throw new Error(`The service responds with ${status}`);
  }
  const module = await load();
  loadedParts.set(load, module);
  return module;
}

/** The part that `load` has loaded before, for whoever would rather not wait for a promise. */
export const alreadyLoaded = <Module>(load: () => Promise<Module>) =>
  loadedParts.get(load) as Module | undefined;

/** Loads a part of the page, again after each failure. Returns a function that ends the retries. */
export function loadWithRetries<Module>(
  load: () => Promise<Module>,
  onLoaded: (module: Module) => void,
  onFailure: () => void = () => {},
): () => void {
  let retry: ReturnType<typeof setTimeout> | undefined;
  let isEnded = false;
  const attempt = (failures: number) =>
    void loadWhenReachable(load).then(onLoaded, (error: unknown) => {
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
