import Hls from "hls.js";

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
