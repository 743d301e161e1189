import { useEffect, useRef, useState } from "react";
import { clampSeek, hasCaughtUp } from "./scrubRules";

/** A thumb that is held still seeks after this long, so that the picture can be found while dragging. */
const HOLD_MS = 1000;

interface ScrubOptions {
  currentTime: number;
  duration: number;
  isLooping: boolean;
  onSeek?: (seconds: number) => void;
}

/** The position that a scrub bar shows: the thumb's while somebody drags it, until the player is there too. */
export function useScrub({ currentTime, duration, isLooping, onSeek }: ScrubOptions) {
  const [held, setHeld] = useState<{ seconds: number; dragging: boolean } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const seek = useRef((_seconds: number) => {});
  seek.current = (seconds) => onSeek?.(clampSeek(seconds, duration));
  useEffect(() => () => clearTimeout(timer.current), []);

  if (held && !held.dragging && hasCaughtUp(held.seconds, { currentTime, duration, isLooping })) {
    setHeld(null);
  }

  return {
    position: held?.seconds ?? currentTime,
    drag(seconds: number) {
      setHeld({ seconds, dragging: true });
      clearTimeout(timer.current);
      timer.current = setTimeout(() => seek.current(seconds), HOLD_MS);
    },
    release(seconds: number) {
      clearTimeout(timer.current);
      // What was really sought: the player never reports a position in the last second that was left out.
      setHeld({ seconds: clampSeek(seconds, duration), dragging: false });
      seek.current(seconds);
    },
  };
}
