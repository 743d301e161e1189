import { useEffect, useState } from "react";
import { hasPlaybackTokenFor, playbackAuthHeaders } from "../../../api/playbackAuth";
import { IS_SAFARI_IN_IFRAME } from "../../../platform/platform";
import { createBlobUrlLru, fetchImageBlobUrl } from "./blobUrlLru";

const RETRY_MS = 1000;
const MAX_RETRIES = 6;

const cache = createBlobUrlLru(40);

/** An image element sends no headers: an image that needs them is fetched here and shown as a blob. */
export function needsBlobUrl(url: string): boolean {
  if (/^(data|blob):/.test(url)) return false;
  return IS_SAFARI_IN_IFRAME || hasPlaybackTokenFor(url);
}

const directUrl = (url: string) => (needsBlobUrl(url) ? undefined : url);

/** The URL to put into an image; nothing while it is loading and after it failed. */
export function useCachedImageUrl(url?: string | null): string | undefined {
  // First the cache: once the token has expired, an image that needed it can't be loaded again.
  const [shown, setShown] = useState(() => (url ? (cache.peek(url) ?? directUrl(url)) : undefined));

  useEffect(() => {
    const ready = url && (cache.get(url) ?? directUrl(url));
    setShown(ready || undefined);
    if (!url || ready) return;

    let left = false;
    let retry: ReturnType<typeof setTimeout>;
    const load = async (retriesLeft: number) => {
      try {
        const blobUrl = await fetchImageBlobUrl(cache, url, playbackAuthHeaders(url), () => left);
        if (!left) setShown(blobUrl);
      } catch {
        if (!left && retriesLeft > 0) retry = setTimeout(() => void load(retriesLeft - 1), RETRY_MS);
      }
    };
    void load(MAX_RETRIES);
    return () => {
      left = true;
      clearTimeout(retry);
    };
  }, [url]);

  return shown;
}
