/** A line that carries nothing for this long is dead. The download as a whole has no limit: the file is large. */
const STALL_TIMEOUT_MS = 30_000;

const downloads = new Map<string, Promise<string>>();
const forgotten = new Set<string>();

/**
 * Downloads FFmpeg's core once for all instances of the page, and returns a URL that needs no network. Many browsers
 * keep no file of this size in their cache. After a failure it returns the original URL, so that the instance's own
 * attempt succeeds or reports why not.
 */
export function loadCoreFile(url: string): Promise<string> {
  const known = downloads.get(url);
  if (known) return known;
  const attempt = download(url).catch((error: unknown) => {
    console.warn("[FFmpeg] Could not download the core ahead:", error);
    downloads.delete(url);
    return url;
  });
  downloads.set(url, attempt);
  return attempt;
}

/**
 * For a core that didn't start: its script is loaded each time, and may come from a newer build than the core. The second
 * download is kept, since a browser that can't start it would fetch it again with each attempt.
 */
export function forgetCoreFile(url: string): void {
  const known = downloads.get(url);
  if (!known || forgotten.has(url)) return;
  forgotten.add(url);
  downloads.delete(url);
  void known.then((blobUrl) => URL.revokeObjectURL(blobUrl));
}

async function download(url: string): Promise<string> {
  const stalled = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const expectData = () => {
    clearTimeout(timer);
    timer = setTimeout(() => stalled.abort(new Error("The download stalled")), STALL_TIMEOUT_MS);
  };
  try {
    expectData();
    const { ok, status, body } = await fetch(url, { signal: stalled.signal });
    if (!ok || !body) throw new Error(`The download was refused with ${status}`);
    const progress = new TransformStream<Uint8Array, Uint8Array>({
      transform(bytes, controller) {
        expectData();
        controller.enqueue(bytes);
      },
    });
    // Browsers compile it while they read it only if it has this type, which some servers don't know.
    const headers = { "content-type": "application/wasm" };
    return URL.createObjectURL(await new Response(body.pipeThrough(progress), { headers }).blob());
  } finally {
    clearTimeout(timer);
  }
}
