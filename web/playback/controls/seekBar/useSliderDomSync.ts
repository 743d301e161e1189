import { type RefObject, useLayoutEffect, useRef } from "react";
import { formatDuration } from "../../../lib/formatters";
import { clamp } from "../../../lib/numbers";

interface SliderDomSyncOptions {
  rootRef: RefObject<HTMLElement | null>;
  duration: number;
  getCurrentTime(): number;
  isPlaying: boolean;
  active: boolean;
  /** While set, only a rendering moves the thumb, as during a drag. */
  skipRef?: RefObject<boolean>;
}

/**
 * Moves a `Slider`'s thumb and range on every animation frame, without rendering. Returns the function that tells a
 * screen reader the position also while the film plays.
 */
export function useSliderDomSync(options: SliderDomSyncOptions): () => void {
  const { rootRef, duration, getCurrentTime, isPlaying, active, skipRef } = options;
  const isAnnounced = useRef(false);

  useLayoutEffect(() => {
    const root = rootRef.current;
    if (!root || !active || duration <= 0) return;
    const range = root.firstElementChild?.querySelector<HTMLElement>(":scope > span");
    const thumb = root.querySelector("[role=slider]");
    let request = 0;
    const update = () => {
      const time = getCurrentTime();
      // Whole pixels of the screen: an unchanged value costs no layout.
      const pixels = Math.max(1, root.clientWidth * devicePixelRatio);
      const percent = (Math.round(clamp(time / duration, 0, 1) * pixels) / pixels) * 100;
      thumb?.parentElement?.style.setProperty("left", `${percent}%`, "important");
      range?.style.setProperty("right", `${100 - percent}%`, "important");
      const seconds = String(Math.round(time));
      // A screen reader speaks each new value of the focused slider: it would count the seconds aloud over the film.
      const isSilent = isPlaying && !isAnnounced.current && thumb === document.activeElement;
      isAnnounced.current = false;
      if (isSilent || thumb?.getAttribute("aria-valuenow") === seconds) return;
      thumb?.setAttribute("aria-valuenow", seconds);
      thumb?.setAttribute("aria-valuetext", formatDuration(Math.round(time)));
    };
    const follow = () => {
      request = requestAnimationFrame(follow);
      if (!skipRef?.current) update();
    };
    update();
    request = requestAnimationFrame(follow);
    return () => cancelAnimationFrame(request);
  }, [rootRef, duration, getCurrentTime, isPlaying, active, skipRef]);

  return () => {
    isAnnounced.current = true;
  };
}
