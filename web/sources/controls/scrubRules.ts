/** A seek never reaches the file's last second: players report the end there, and stop. */
const END_MARGIN_SECONDS = 1;
const CAUGHT_UP_SECONDS = 0.5;

export function clampSeek(seconds: number, duration: number): number {
  return Math.min(Math.max(0, seconds), Math.max(0, duration - END_MARGIN_SECONDS));
}

interface Playback {
  currentTime: number;
  duration: number;
  isLooping: boolean;
}

/** Whether the player reports the position that was sought: until then its old position would pull the thumb back. */
export function hasCaughtUp(sought: number, { currentTime, duration, isLooping }: Playback): boolean {
  const near = Math.abs(currentTime - sought) <= CAUGHT_UP_SECONDS;
  if (near && Math.floor(currentTime) >= Math.floor(sought)) return true;
  return isLooping && duration > 0 && sought >= duration - END_MARGIN_SECONDS && currentTime < 1;
}
