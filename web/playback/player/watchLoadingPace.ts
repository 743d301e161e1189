import Hls from "hls.js";
import { bufferedAhead } from "../sync/bufferedRanges";

/** One may have met a hiccup of the network. */
const SLOW_SEGMENTS = 3;

/** Says after each segment whether the latest ones took longer to load than they play. */
export function watchLoadingPace(hls: Hls, onPace: (isTooSlow: boolean) => void): void {
  let slow = 0;
  hls.on(Hls.Events.FRAG_LOADED, (_, { frag: { type, duration, stats } }) => {
    if (type !== "main" || !(duration > 0)) return;
    const loadSeconds = (stats.loading.end - stats.loading.start) / 1000;
    slow = loadSeconds > duration ? slow + 1 : 0;
    onPace(slow >= SLOW_SEGMENTS);
  });
}

/** With less ahead of it, an element loads as fast as it can. */
const HUNGRY_SECONDS = 2;
const MEASURED_MS = 6000;
const AT_END_SECONDS = 0.5;

/** The same for an element that loads its film itself, which tells only what it has. */
export function watchElementPace(
  video: HTMLVideoElement,
  onPace: (isTooSlow: boolean) => void,
  signal: AbortSignal,
): void {
  let first: { atMs: number; end: number } | undefined;

  function measure(): void {
    const ahead = bufferedAhead(video);
    const end = video.currentTime + ahead;
    // A playlist that grows: what is missing may not be uploaded yet.
    const isGrowing = video.duration === Number.POSITIVE_INFINITY;
    const isAtEnd = end > video.duration - AT_END_SECONDS;
    if (video.paused || video.seeking || isGrowing || isAtEnd || ahead > HUNGRY_SECONDS) {
      first = undefined;
      if (ahead > HUNGRY_SECONDS) onPace(false);
      return;
    }
    const atMs = performance.now();
    first ??= { atMs, end };
    const elapsedMs = atMs - first.atMs;
    if (elapsedMs < MEASURED_MS) return;
    onPace((end - first.end) * 1000 < elapsedMs);
    first = { atMs, end };
  }

  for (const event of ["progress", "timeupdate", "seeking"])
    video.addEventListener(event, measure, { signal });
}
