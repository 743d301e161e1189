/** Blob URLs by the URL they were loaded from; the least recently used ones are freed. */
export interface BlobUrlLru {
  peek(url: string): string | undefined;
  /** Marks the entry as the most recent. */
  get(url: string): string | undefined;
  set(url: string, blobUrl: string): void;
  readonly size: number;
}

export function createBlobUrlLru(capacity: number): BlobUrlLru {
  const entries = new Map<string, string>();

  function put(url: string, blobUrl: string) {
    entries.delete(url);
    entries.set(url, blobUrl);
  }

  return {
    peek: (url) => entries.get(url),
    get(url) {
      const blobUrl = entries.get(url);
      if (blobUrl) put(url, blobUrl);
      return blobUrl;
    },
    set(url, blobUrl) {
      put(url, blobUrl);
      for (const [oldest, unused] of entries) {
        if (entries.size <= capacity) return;
        entries.delete(oldest);
        URL.revokeObjectURL(unused);
      }
    },
    get size() {
      return entries.size;
    },
  };
}

/** Loads an image that needs credentials; returns nothing when it is not wanted any more. */
export async function fetchImageBlobUrl(
  cache: BlobUrlLru,
  url: string,
  headers: HeadersInit,
  isCancelled: () => boolean,
): Promise<string | undefined> {
  const response = await fetch(url, { credentials: "include", cache: "no-store", headers });
  if (!response.ok) throw new Error(`Failed to load image: ${response.status}`);
  const blob = await response.blob();
  if (isCancelled()) return undefined;
  // Another row may have loaded the same image meanwhile.
  const loaded = cache.get(url);
  if (loaded) return loaded;
  const blobUrl = URL.createObjectURL(blob);
  cache.set(url, blobUrl);
  return blobUrl;
}
