import Hls, { type FragmentTracker } from "hls.js";
import { ReadyState } from "../sync/bufferedRanges";

/** Private fields of hls.js, which is why its version is pinned. */
export interface HlsGapInternals {
  streamController?: { fragmentTracker?: Pick<FragmentTracker, "removeFragment"> };
}

const waitedUntil = new WeakMap<HTMLMediaElement, number>();

/** When the player last waited for a segment that wasn't uploaded yet, by `performance.now()`. */
export const waitedAtGapUntil = (video: HTMLMediaElement): number => waitedUntil.get(video) ?? 0;

/**
 * The playlist of a film that is being uploaded lists its missing segments as gaps. hls.js would go on to what comes after
 * them; this makes it wait there, whether it has played up to the gap or was sent into it. It looks again with each
 * playlist, and after a seek.
 */
export function waitAtGaps(hls: Hls, video: HTMLMediaElement): void {
  const lookAgain = () => {
    // Loading also rests at a gap that lies ahead.
    const isWaiting = !hls.bufferingEnabled && video.readyState < ReadyState.FUTURE_DATA;
    if (isWaiting) waitedUntil.set(video, performance.now());
    hls.resumeBuffering();
  };
  hls.on(Hls.Events.ERROR, (_, { type, details, frag }) => {
    // hls.js also marks a segment as a gap when it gives up loading it. One may be listed before its init segment is there.
    const isMissing = details === Hls.ErrorDetails.FRAG_GAP || type === Hls.ErrorTypes.NETWORK_ERROR;
    // A complete playlist isn't loaded again, and what it lacks will never come.
    if (!isMissing || !frag?.gap || !hls.latestLevelDetails?.live) return;
    (hls as unknown as HlsGapInternals).streamController?.fragmentTracker?.removeFragment(frag);
    hls.pauseBuffering();
  });
  hls.on(Hls.Events.LEVEL_LOADED, lookAgain);
  video.addEventListener("seeking", lookAgain);
  hls.once(Hls.Events.DESTROYING, () => video.removeEventListener("seeking", lookAgain));
}
