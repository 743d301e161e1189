import { type RefObject, useEffect, useRef } from "react";
import { ensurePlaybackCookie, playbackAuthHeaders } from "../../api/playbackAuth";
import { listen } from "../../lib/listen";
import type { DAMClient } from "../sync/damClient";
import { createProgressWatcher, startClearAudioLoop } from "./clearAudioLoop";
import { OpusAudioBridge } from "./opusAudioBridge";
import { createPdtClock, pdtMediaClock } from "./pdtClock";
import { followVolume } from "./useOpusSegmentBridge";

/** Safari decides by the category whether the device's mute switch silences the page. */
interface AudioSession {
  type: string;
}

/** Plays the clear audio beside a protected screenshare, in step with the wall-clock time of its video. */
export function useClearAudioBridge(
  videoRef: RefObject<HTMLVideoElement | null>,
  client: DAMClient,
  playlistUrl: string | null,
  readPlayingDateMs: () => number | undefined,
): void {
  const readDate = useRef(readPlayingDateMs);
  readDate.current = readPlayingDateMs;

  useEffect(() => {
    const video = videoRef.current;
    if (!video || !playlistUrl) return;
    const pdtClock = createPdtClock();
    const bridge = OpusAudioBridge.open(video, {
      decoder: "auto",
      clock: pdtMediaClock(video, pdtClock, () => readDate.current()),
      onAudio() {
        console.info("[FairPlay screenshare] clear-audio bridge is playing sound");
        client.setHasAudio(true);
      },
    });
    if (!bridge) {
      console.warn("[FairPlay screenshare] no AudioContext — the screenshare plays without sound");
      return;
    }
    const restoreCategory = claimPlaybackCategory();
    const watcher = createProgressWatcher(video);
    const loop = startClearAudioLoop({
      playlistUrl,
      pdtClock,
      feed: (bytes, url) => bridge.feedSegment(bytes, url),
      onNoAudio: () => client.setHasAudio(false),
      onAudioReturned: () => client.setHasAudio(true),
      isVideoProgressing: watcher.isProgressing,
      ready: ensurePlaybackCookie({ targetUrl: playlistUrl }),
      headers: playbackAuthHeaders,
    });
    const stopFollowingVolume = followVolume(video, bridge);
    const stopListening = listen(video, { playing: () => loop.poke() });
    return () => {
      loop.stop();
      watcher.dispose();
      stopFollowingVolume();
      stopListening();
      bridge.destroy();
      restoreCategory();
    };
  }, [videoRef, client, playlistUrl]);
}

function claimPlaybackCategory(): () => void {
  const { audioSession } = navigator as Navigator & { audioSession?: AudioSession };
  if (!audioSession) return () => {};
  const former = audioSession.type;
  audioSession.type = "playback";
  return () => {
    if (audioSession.type === "playback") audioSession.type = former;
  };
}
