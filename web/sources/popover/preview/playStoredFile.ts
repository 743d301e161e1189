import Hls from "hls.js";
import { ensurePlaybackCookie } from "../../../api/playbackAuth";
import { bufferedConfig } from "../../../playback/player/hlsConfig";
import { storeDeclaredFrameRate } from "../../../playback/sync/timeMapping";
import { PlaybackMode } from "../../../stores/vocabulary";

interface StoredStream {
  url: string;
  mode: PlaybackMode;
  /** Where it stands at first, in seconds. */
  position?: number;
}

const BACK_BUFFER_SECONDS = 30;
/** Less than a viewer's: most previews are looked at only for a moment. */
const MAX_BUFFER_SECONDS = 15;

/** Loads a stored file into the element until the signal ends it. Rejects when it can't go on. */
export async function playStoredFile(
  video: HTMLVideoElement,
  { url, mode, position = 0 }: StoredStream,
  signal: AbortSignal,
): Promise<void> {
  await ensurePlaybackCookie({ targetUrl: url, oneShot: true });
  if (signal.aborted) return;
  if (mode === PlaybackMode.DIRECT || !Hls.isSupported()) {
    video.src = url;
    video.currentTime = position;
    return;
  }
  const hls = new Hls({
    ...bufferedConfig({ startPosition: position, backBufferLength: BACK_BUFFER_SECONDS }),
    maxMaxBufferLength: MAX_BUFFER_SECONDS,
  });
  hls.on(Hls.Events.MANIFEST_PARSED, (_, { levels }) => storeDeclaredFrameRate(video, levels));
  hls.attachMedia(video);
  hls.loadSource(url);
  signal.addEventListener("abort", () => hls.destroy());
  await new Promise<never>((_, reject) => {
    hls.on(Hls.Events.ERROR, (_event, { fatal, error }) => {
      if (!fatal) return;
      hls.destroy();
      reject(error);
    });
  });
}
