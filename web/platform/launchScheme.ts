const LAUNCH_MS = 3000;

/**
 * Opens a URL of another application's scheme and returns whether one took it. A browser does not say so,
 * but this window loses the focus to the application, or to the browser's question about it.
 */
export function launchScheme(address: string, signal?: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    const ended = new AbortController();
    // In a frame of its own, a URL that nothing opens cannot replace this page by an error.
    const frame = document.createElement("iframe");
    frame.hidden = true;
    const end = (isTaken: boolean) => {
      if (ended.signal.aborted) return;
      ended.abort();
      clearTimeout(timer);
      frame.remove();
      resolve(isTaken);
    };
    const timer = setTimeout(() => end(false), LAUNCH_MS);
    window.addEventListener("blur", () => end(true), { signal: ended.signal });
    signal?.addEventListener("abort", () => end(false), { signal: ended.signal });
    document.body.append(frame);
    frame.src = address;
  });
}
