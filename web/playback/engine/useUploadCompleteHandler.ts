import type Hls from "hls.js";
import { Events } from "hls.js";
import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { listen } from "../../lib/listen";
import { PlaybackCommand } from "../../stores/vocabulary";
import type { DAMClient } from "../sync/damClient";
import { serverNow } from "../sync/serverClock";
import { hasLocalOffset, localPlaylistMapping, toAssetTime } from "../sync/timeMapping";

/**
 * Moves the uploading page's player to the complete playlist when the upload ends. During a seek the switch
 * waits until the runtime drains it.
 */
export function useUploadCompleteHandler(
  videoRef: RefObject<HTMLVideoElement | null>,
  client: DAMClient,
  createInstance: (element: HTMLVideoElement, manifestUrl: string, startPosition: number) => Hls,
  onShown: () => void,
): { drainPendingUploadComplete(): void } {
  const pendingUploadCompleteRef = useRef<(() => void) | null>(null);

  const switchToVod = useEffectEvent((assetId: string | undefined) => {
    const element = videoRef.current;
    const manifestUrl = client.getStream()?.manifestUrl;
    const data = client.getDAMStreamData();
    if (!element || !manifestUrl || data.assetId !== assetId) return;
    const anchor = client.progressiveAnchor;
    client.seekTarget = null;
    client.isVODMode = true;
    client.clearLocalPlaylistPosition();
    // Without a shift, the playlist that the player has is the complete one already.
    if (data.drmConfig || !anchor || !hasLocalOffset(anchor)) return;

    const mapping = localPlaylistMapping(anchor.seekTime, anchor.localPos);
    const videoTime = Math.max(0, toAssetTime(mapping, element.currentTime));
    const wasPaused = element.paused;
    createInstance(element, manifestUrl, videoTime).once(Events.FRAG_BUFFERED, () => {
      onShown();
      const action = wasPaused ? PlaybackCommand.PAUSE : PlaybackCommand.PLAY;
      client.updateStream({ action, videoTime, updatedAt: serverNow() });
      if (wasPaused) element.pause();
    });
  });

  useEffect(() => {
    const stopListening = listen(window, {
      "hls-upload-complete": (event) => {
        const { assetId } = client.getDAMStreamData();
        const completed = (event as CustomEvent<{ assetId?: string } | null>).detail?.assetId;
        if (completed && completed !== assetId) return;
        if (client.seekTarget === null) switchToVod(assetId);
        else pendingUploadCompleteRef.current = () => switchToVod(assetId);
      },
    });
    return () => {
      stopListening();
      pendingUploadCompleteRef.current = null;
    };
  }, [client]);

  return {
    drainPendingUploadComplete() {
      const pending = pendingUploadCompleteRef.current;
      pendingUploadCompleteRef.current = null;
      pending?.();
    },
  };
}
