import { useEffect, useState } from "react";
import { getDamSessionToken } from "../../../api/damSession";
import { isMeetOnSafari } from "../../../api/requestPlatform";
import { createBlobUrlLru, fetchImageBlobUrl } from "../../../playback/player/thumbnails/blobUrlLru";
import type { DamType } from "../../../stores/vocabulary";

const cache = createBlobUrlLru(40);

/** A provider's own servers must not learn of the session. */
function sessionHeaders(url: string): Record<string, string> {
  const { origin, searchParams } = new URL(url, window.location.href);
  if (origin !== window.location.origin) return {};
  const damType = searchParams.get("damType");
  const token = damType && getDamSessionToken(damType as DamType);
  return { ...(damType && { "x-dam-type": damType }), ...(token && { "x-dam-session": token }) };
}

/** The URL to put into an image. Where cookies don't arrive, the image is fetched with the session in a header. */
export function useDamThumbnailUrl(url: string | null | undefined): string | undefined {
  const needsFetch = Boolean(url) && isMeetOnSafari() && !/^(data|blob):/.test(url ?? "");
  const [fetched, setFetched] = useState(() => (url && needsFetch ? cache.peek(url) : undefined));
  useEffect(() => {
    if (!url || !needsFetch) return;
    const known = cache.get(url);
    setFetched(known);
    if (known) return;
    let isLeft = false;
    fetchImageBlobUrl(cache, url, sessionHeaders(url), () => isLeft)
      .then((blobUrl) => isLeft || setFetched(blobUrl))
      .catch((error: unknown) => console.warn("[DAMBrowser] A thumbnail could not be loaded:", error));
    return () => {
      isLeft = true;
    };
  }, [url, needsFetch]);
  return needsFetch ? fetched : url || undefined;
}
