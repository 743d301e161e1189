import { rememberDeliveryInfo } from "./deliveryInfo";
import { PlaybackReporter } from "./playbackReporter";
import type { PlaybackContext, PlaybackDescription } from "./playbackSession";

/** Measures a source that the element plays itself, until `signal` aborts. */
export function trackNativePlayback(
  video: HTMLVideoElement,
  info: PlaybackContext & Pick<PlaybackDescription, "delivery" | "drmSystems">,
  signal: AbortSignal,
): void {
  const { delivery, drmSystems } = info;
  const reporter = new PlaybackReporter(video, signal);
  rememberDeliveryInfo(info, { delivery, drmSystem: drmSystems[0] }, { replace: true });
  const description = { ...info, lowLatency: false, drm: drmSystems.length > 0, nativePlayer: true };
  video.addEventListener("loadedmetadata", () => reporter.open(description), { once: true, signal });

  let lastHeight = 0;
  const onResize = () => {
    const { session } = reporter;
    const height = video.videoHeight;
    if (!session || !height) return;
    if (lastHeight && height !== lastHeight) session.levelSwitches += 1;
    session.maxHeightPlayed = Math.max(session.maxHeightPlayed, height);
    lastHeight = height;
  };
  // The first "resize" comes before "loadedmetadata", when there is no session yet.
  for (const event of ["loadedmetadata", "resize"]) video.addEventListener(event, onResize, { signal });

  reporter.trackElementQos({
    onStall: () => {
      if (reporter.session) reporter.session.stalls += 1;
    },
  });
}
