import { useEffect, useRef, useState } from "react";
import { clamp } from "../../lib/numbers";
import { latestSeekPosition } from "../../playback/sync/frameMath";

/** A thumb that is held still seeks after this long, so that a frame can be found while dragging. */
const HOLD_MS = 1000;

interface ScrubOptions {
  currentTime: number;
  duration: number;
  isPlaying: boolean;
  isLooping: boolean;
  onSeek?: (seconds: number) => void;
}

/** From a position this close to the end, a loop may have wrapped before the player reports it. */
const WRAP_SECONDS = 1;
const CAUGHT_UP_SECONDS = 0.5;
/** A paused player stands on a frame, which can begin just before the position that was sought. */
const FRAME_SECONDS = 0.05;

interface Playback {
  currentTime: number;
  duration: number;
  isLooping: boolean;
}

/** Whether the player reports the position that was sought: until then its old position would pull the thumb back. */
function hasCaughtUp(sought: number, { currentTime, duration, isLooping }: Playback): boolean {
  const near = Math.abs(currentTime - sought) <= CAUGHT_UP_SECONDS;
  if (near && Math.floor(currentTime + FRAME_SECONDS) >= Math.floor(sought)) return true;
  return isLooping && duration > 0 && sought >= duration - WRAP_SECONDS && currentTime < 1;
}

/** The position that a scrub bar shows: the thumb's while somebody drags it, until the player is there too. */
export function useScrub({ currentTime, duration, isPlaying, isLooping, onSeek }: ScrubOptions) {
  const [held, setHeld] = useState<{ seconds: number; dragging: boolean } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const seek = useRef((_seconds: number) => {});
  const targetOf = (seconds: number) => clamp(seconds, 0, latestSeekPosition(duration, isPlaying));
  seek.current = (seconds) => onSeek?.(targetOf(seconds));
  useEffect(() => () => clearTimeout(timer.current), []);

  if (held && !held.dragging && hasCaughtUp(held.seconds, { currentTime, duration, isLooping })) {
    setHeld(null);
  }

  const release = (seconds: number) => {
    clearTimeout(timer.current);
    // What was really sought: the player never reports a position that was left out.
    setHeld({ seconds: targetOf(seconds), dragging: false });
    seek.current(seconds);
  };
  return {
    position: held?.seconds ?? currentTime,
    drag(seconds: number) {
      setHeld({ seconds, dragging: true });
      clearTimeout(timer.current);
      timer.current = setTimeout(() => seek.current(seconds), HOLD_MS);
    },
    release,
    /** For keys, which don't say where they let the thumb go. */
    rest() {
      if (held?.dragging) release(held.seconds);
    },
  };
}
