import Hls from "hls.js";
import { readFrameNumber } from "../../../local/engine/testPicture";
import { withTimeout } from "../../../src/shared/withTimeout";
import { delay } from "../../../web/lib/delay";
import { trackMediaOffset } from "../../../web/playback/player/trackMediaOffset";
import { assetToElementTime, setMediaOffset } from "../../../web/playback/sync/timeMapping";

const PATIENCE_MS = 60_000;

/** In fractions of the width and height. */
export type Place = [x: number, y: number];

export interface PlayOptions {
  /** Each with the frame number that is expected there. */
  seeks: { timeSec: number; number?: number }[];
  rotation: number;
  /** Where to read colours, at the last of the seeks. */
  places?: Place[];
}

/** Reads a test film's frame number from a picture that is shown turned counter-clockwise by `rotation` degrees. */
export function shownFrameNumber(picture: CanvasImageSource, rotation: number): number {
  const side = 320;
  const context = new OffscreenCanvas(side, side).getContext("2d", { willReadFrequently: true });
  context?.translate(side / 2, side / 2);
  context?.rotate((rotation * Math.PI) / 180);
  context?.drawImage(picture, -side / 2, -side / 2, side, side);
  return readFrameNumber((x, y) => context?.getImageData(x * side, y * side, 1, 1).data[1] ?? 0);
}

/** The mean red, green and blue around each place. */
export function shownColours(picture: HTMLVideoElement, places: Place[]): number[][] {
  const { videoWidth: width, videoHeight: height } = picture;
  const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  context?.drawImage(picture, 0, 0);
  return places.map(([x, y]) => {
    const around = [...(context?.getImageData(x * width - 5, y * height - 5, 10, 10).data ?? [])];
    const meanOf = (channel: number) =>
      around.reduce((sum, level, at) => sum + (at % 4 === channel ? level : 0), 0) / 100;
    return [0, 1, 2].map((channel) => Math.round(meanOf(channel)));
  });
}

/** The playlist of an init and its segments. */
export function playlistOf(parts: Blob[], chunks: { duration: number }[]): string {
  const [init, ...segments] = parts.map((part) => URL.createObjectURL(part));
  return [
    "#EXTM3U",
    "#EXT-X-VERSION:7",
    `#EXT-X-TARGETDURATION:${Math.ceil(Math.max(...chunks.map(({ duration }) => duration)))}`,
    `#EXT-X-MAP:URI="${init}"`,
    ...chunks.flatMap(({ duration }, index) => [`#EXTINF:${duration},`, segments[index]]),
    "#EXT-X-ENDLIST",
  ].join("\n");
}

/** Plays a playlist to its end with hls.js, then reads the frame at each of the seeks, which are in the file's time. */
export async function playSegments(
  video: HTMLVideoElement,
  playlist: string,
  { seeks, rotation, places = [] }: PlayOptions,
) {
  const hls = new Hls({ enableWorker: false });
  const failure = new Promise<never>((_, reject) => {
    hls.on(Hls.Events.ERROR, (_event, { fatal, details }) => {
      if (fatal || details === Hls.ErrorDetails.BUFFER_SEEK_OVER_HOLE)
        reject(new Error(`hls.js: ${details}`));
    });
    video.onerror = () => reject(new Error(`video: ${video.error?.message}`));
  });
  const event = (name: string) => {
    const fired = new Promise((resolve) => video.addEventListener(name, resolve, { once: true }));
    return withTimeout(Promise.race([failure, fired]), PATIENCE_MS, `waiting for "${name}"`);
  };

  try {
    setMediaOffset(video, null);
    trackMediaOffset(hls, video);
    hls.loadSource(URL.createObjectURL(new Blob([playlist])));
    hls.attachMedia(video);
    await event("loadeddata");
    video.playbackRate = 8;
    await Promise.all([event("ended"), video.play()]);
    const { buffered, duration, videoWidth, videoHeight } = video;
    const ranges = Array.from({ length: buffered.length }, (_, i) => ({
      start: buffered.start(i),
      end: buffered.end(i),
    }));

    const numbers: number[] = [];
    for (const { timeSec, number } of seeks) {
      video.currentTime = assetToElementTime(video, timeSec);
      await event("seeked");
      // The new frame can be painted a moment after the event.
      const deadline = performance.now() + PATIENCE_MS / 4;
      while (shownFrameNumber(video, rotation) !== number && performance.now() < deadline) await delay(20);
      numbers.push(shownFrameNumber(video, rotation));
    }
    return {
      duration,
      ranges,
      isPortrait: videoHeight > videoWidth,
      numbers,
      colours: shownColours(video, places),
    };
  } finally {
    video.onerror = null;
    hls.destroy();
  }
}
