import { useEffect, useEffectEvent, useState } from "react";
import { mediaPackageApi } from "../../../api/mediaPackageApi";
import { delay } from "../../../lib/delay";
import { isClosedPlaylistUrl } from "../../../playback/sync/damClient";
import { mediaPackagePreviewUrl } from "./usePreviewUrl";

const LOOK_UPS = 6;
const LOOK_UP_INTERVAL_MS = 2000;

interface SealedChannelPreview {
  /** The selected channel. */
  assetId: string | undefined;
  /** Nothing will be added to it any more. */
  isSealed: boolean;
  previewUrl: string | undefined;
  isPlaying: boolean;
  onRefresh(closedUrl: string): void;
}

/**
 * Replaces the preview's URL once its channel is complete: through the open one the playlist goes on as if it
 * still grew. Waits for a pause, because the preview may have to load anew.
 */
export function useSealedChannelPreviewRefresh(preview: SealedChannelPreview): void {
  const { assetId, isSealed, previewUrl, isPlaying } = preview;
  const [pendingUrl, setPendingUrl] = useState<string>();
  const refresh = useEffectEvent(preview.onRefresh);
  const isArmed = isSealed && previewUrl !== undefined && !isClosedPlaylistUrl(previewUrl);

  useEffect(() => {
    if (!assetId || !isArmed) return;
    const lookup = new AbortController();
    findClosedUrl(assetId, lookup.signal).then(
      (url) => url && setPendingUrl(url),
      () => {},
    );
    return () => {
      lookup.abort();
      // It is of this channel.
      setPendingUrl(undefined);
    };
  }, [assetId, isArmed]);

  useEffect(() => {
    if (pendingUrl && !isPlaying) refresh(pendingUrl);
  }, [isPlaying, pendingUrl]);
}

/** Rejects when it is aborted. */
async function findClosedUrl(assetId: string, signal: AbortSignal): Promise<string | undefined> {
  for (let attempt = 0; attempt < LOOK_UPS; attempt++) {
    if (attempt > 0) await delay(LOOK_UP_INTERVAL_MS, signal);
    const channel = await mediaPackageApi.getChannel(assetId).catch(() => undefined);
    signal.throwIfAborted();
    const url = channel && mediaPackagePreviewUrl(channel);
    if (isClosedPlaylistUrl(url)) return url;
  }
  return undefined;
}
