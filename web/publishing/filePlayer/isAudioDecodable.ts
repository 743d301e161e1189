import { delay } from "../../lib/delay";
import { isWebKitNotChrome } from "../../platform/platform";
import { normalizeAacChannelLayout } from "./aacChannelLayout";

/** Of Chromium and of Firefox. */
interface TellingVideo extends HTMLVideoElement {
  webkitAudioDecodedByteCount?: number;
  mozHasAudio?: boolean;
}

const LOAD_MS = 10_000;
const DECODING_MS = 1_000;
const POLL_MS = 100;

/**
 * Whether this browser decodes the audio of a file that has some. Browsers play a film without it, and report nothing.
 * True if that can't be told.
 */
export async function isAudioDecodable(file: File): Promise<boolean> {
  if (isWebKitNotChrome()) return (await normalizeAacChannelLayout(file)).safariDecodes;
  const video: TellingVideo = document.createElement("video");
  Object.assign(video, { muted: true, preload: "auto" });
  const url = URL.createObjectURL(file);
  try {
    const hasLoaded = new Promise<boolean>((resolve) => {
      video.addEventListener("canplay", () => resolve(true));
      video.addEventListener("error", () => resolve(false));
    });
    video.src = url;
    if (!(await Promise.race([hasLoaded, delay(LOAD_MS).then(() => false)]))) return true;
    if (video.mozHasAudio !== undefined) return video.mozHasAudio;
    for (let waitedMs = 0; waitedMs < DECODING_MS; waitedMs += POLL_MS) {
      if (video.webkitAudioDecodedByteCount !== 0) return true;
      await delay(POLL_MS);
    }
    return false;
  } finally {
    video.removeAttribute("src");
    video.load();
    URL.revokeObjectURL(url);
  }
}
