import Hls, { type Level } from "hls.js";
import { type RefObject, useEffect } from "react";
import type { HlsPort } from "../player/hlsPort";
import type { DAMClient } from "../sync/damClient";

/** Not every browser has the list. */
interface TracksVideoElement extends HTMLVideoElement {
  audioTracks?: { length: number };
}

/** Returns undefined when the manifest doesn't tell. */
export function manifestHasAudio(
  levels: readonly Pick<Level, "audioCodec" | "videoCodec">[],
  alternativeTracks: readonly unknown[],
): boolean | undefined {
  if (alternativeTracks.length > 0 || levels.some(({ audioCodec }) => audioCodec)) return true;
  return levels.some(({ videoCodec }) => videoCodec) ? false : undefined;
}

/** Keeps the client informed whether a screenshare has audio. */
export function useAudioPresence(
  videoRef: RefObject<HTMLVideoElement | null>,
  client: DAMClient,
  enabled: boolean,
  port: HlsPort,
  recreationKey: number,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the port's current instance
  useEffect(() => {
    const video = videoRef.current as TracksVideoElement | null;
    if (!enabled || !video) return;
    const note = (hasAudio: boolean | undefined) => {
      if (hasAudio !== undefined) client.setHasAudio(hasAudio);
    };
    const hls = port.instance;
    if (hls) {
      const read = () => note(manifestHasAudio(hls.levels, hls.allAudioTracks));
      hls.on(Hls.Events.MANIFEST_PARSED, read);
      read();
      return () => hls.off(Hls.Events.MANIFEST_PARSED, read);
    }
    const readElement = () => note(video.audioTracks && video.audioTracks.length > 0);
    if (video.readyState > 0) readElement();
    video.addEventListener("loadedmetadata", readElement);
    return () => video.removeEventListener("loadedmetadata", readElement);
  }, [videoRef, client, enabled, port, recreationKey]);
}
