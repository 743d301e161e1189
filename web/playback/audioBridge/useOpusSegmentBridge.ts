import { type RefObject, useEffect } from "react";
import { listen } from "../../lib/listen";
import { registerAudioBridgeSink } from "../player/loader/hlsLoader";
import { OpusAudioBridge } from "./opusAudioBridge";

/**
 * Plays the Opus of an unprotected screenshare where the browser's media source can't. `recreationKey` changes
 * with every player instance.
 */
export function useOpusSegmentBridge(
  videoRef: RefObject<HTMLVideoElement | null>,
  enabled: boolean,
  manifestUrl: string | undefined,
  recreationKey: number,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new instance loads its init segment again
  useEffect(() => {
    const video = videoRef.current;
    if (!enabled || !video || !manifestUrl) return;
    const folder = folderOf(manifestUrl);
    const bridge = OpusAudioBridge.open(video);
    if (!bridge) return;
    const removeSink = registerAudioBridgeSink({
      matches: (url) => new URL(url, window.location.origin).pathname.startsWith(folder),
      onSegment: (bytes, url) => bridge.feedSegment(bytes, url),
    });
    const stopFollowingVolume = followVolume(video, bridge);
    return () => {
      removeSink();
      stopFollowingVolume();
      bridge.destroy();
    };
  }, [videoRef, enabled, manifestUrl, recreationKey]);
}

function folderOf(url: string): string {
  const { pathname } = new URL(url, window.location.origin);
  return pathname.slice(0, pathname.lastIndexOf("/") + 1);
}

/** Returns the function that ends it. */
export function followVolume(video: HTMLVideoElement, bridge: OpusAudioBridge): () => void {
  const follow = () => bridge.syncGain(video.volume, video.muted);
  follow();
  return listen(video, { volumechange: follow });
}
