/** Calls back for every module that could not be loaded. */
export const onMissingModule = (listener: () => void, signal: AbortSignal): void =>
  window.addEventListener("vite:preloadError", () => listener(), { signal });

/** For a worker's script, whose failure the module loader doesn't report. */
export const reportMissingModule = () => void window.dispatchEvent(new Event("vite:preloadError"));
