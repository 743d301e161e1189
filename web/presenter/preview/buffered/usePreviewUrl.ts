import { useEffect, useState } from "react";
import { damApi } from "../../../api/damApi";
import { playbackAuthHeaders } from "../../../api/playbackAuth";
import { delay } from "../../../lib/delay";
import type { DamType, PlaybackMode } from "../../../stores/vocabulary";

const HEAD_RETRIES = 5;
const HEAD_RETRY_MS = 1500;

export interface PreviewStream {
  url: string;
  mode: PlaybackMode;
}

interface PreviewTarget {
  assetId: string | undefined;
  damType: DamType | undefined;
  /** This page has just uploaded it: storage may not serve its playlist yet. */
  isFreshUpload: boolean;
}

/** Where the selected buffered file plays from: undefined while that is looked up, null when it failed. */
export function usePreviewUrl({
  assetId,
  damType,
  isFreshUpload,
}: PreviewTarget): PreviewStream | null | undefined {
  const [found, setFound] = useState<{ assetId: string; stream: PreviewStream | null }>();

  useEffect(() => {
    if (!assetId || !damType) return;
    const lookup = new AbortController();
    findPreviewStream(damType, assetId, isFreshUpload, lookup.signal).then(
      (stream) => lookup.signal.aborted || setFound({ assetId, stream }),
      (error: unknown) => {
        if (lookup.signal.aborted) return;
        console.error("[DesktopContent] Failed to get DAM preview URL:", error);
        setFound({ assetId, stream: null });
      },
    );
    return () => {
      lookup.abort();
      setFound(undefined);
    };
  }, [assetId, damType, isFreshUpload]);

  return found?.assetId === assetId ? found?.stream : undefined;
}

async function findPreviewStream(
  damType: DamType,
  assetId: string,
  isFreshUpload: boolean,
  signal: AbortSignal,
): Promise<PreviewStream> {
  for (let attempt = 0; ; attempt++) {
    const { url, mode } = await damApi.getPreviewUrl(damType, assetId);
    if (!isFreshUpload || attempt >= HEAD_RETRIES || (await isServed(url, signal))) return { url, mode };
    await delay(HEAD_RETRY_MS);
    signal.throwIfAborted();
  }
}

const isServed = (url: string, signal: AbortSignal) =>
  fetch(url, { method: "HEAD", credentials: "include", headers: playbackAuthHeaders(url), signal }).then(
    ({ ok }) => ok,
    () => false,
  );
