import Hls, { type BufferCodecsData, type Level } from "hls.js";
import { type RefObject, useEffect } from "react";
import { DamType } from "../../stores/vocabulary";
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

/** Keeps the client informed whether its stream has audio. */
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
      // A file's manifest needn't name any codec.
      const readTracks = (_event: unknown, { audio, audiovideo, video }: BufferCodecsData) => {
        if (audio || audiovideo) note(true);
        else if (video && hls.allAudioTracks.length === 0) note(false);
      };
      hls.on(Hls.Events.MANIFEST_PARSED, read);
      hls.on(Hls.Events.BUFFER_CODECS, readTracks);
      read();
      return () => {
        hls.off(Hls.Events.MANIFEST_PARSED, read);
        hls.off(Hls.Events.BUFFER_CODECS, readTracks);
      };
    }
    // Of a film, the list may be empty until it plays.
    if (client.getDAMStreamData().damType !== DamType.MEDIAMTX) return;
    const readElement = () => note(video.audioTracks && video.audioTracks.length > 0);
    if (video.readyState > 0) readElement();
    video.addEventListener("loadedmetadata", readElement);
    return () => video.removeEventListener("loadedmetadata", readElement);
  }, [videoRef, client, enabled, port, recreationKey]);
}
