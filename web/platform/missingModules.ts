const expendable = new WeakSet<object>();

/**
 * Loads what the page can do without. Blockers of advertising keep such modules away, which must not be taken
 * for a deployment that has removed them.
 */
export async function loadExpendable<Loaded>(load: () => Promise<Loaded>): Promise<Loaded> {
  try {
    return await load();
  } catch (error) {
    if (typeof error === "object" && error !== null) expendable.add(error);
    throw error;
  }
}

/** Calls back for every module that the page needs and that could not be loaded. */
export function onMissingModule(listener: () => void, signal: AbortSignal): void {
  // The loader reports a failure before the importer's promise rejects.
  const judgeLater = ({ payload }: VitePreloadErrorEvent) =>
    setTimeout(() => {
      if (!signal.aborted && !expendable.has(payload)) listener();
    });
  window.addEventListener("vite:preloadError", judgeLater, { signal });
}

/** For a worker's script, whose failure the module loader doesn't report. */
export const reportMissingModule = () =>
  void window.dispatchEvent(Object.assign(new Event("vite:preloadError"), { payload: undefined }));
