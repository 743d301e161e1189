/** The room confirms the target when it is this close to it. */
const CONFIRMED_SECONDS = 0.5;
const TIMEOUT_MS = 2000;
const GLIDE_MS = 250;
/** A larger jump is shown at once. */
const LONGEST_GLIDE_SECONDS = 1.5;
const STANDSTILL_SECONDS = 0.001;

interface RoomTime {
  time: number;
  nowMs: number;
  playing: boolean;
  version?: string;
}

/** Keeps the thumb where it was dropped until the room has followed, then glides to the room's time. */
export function createSeekCommitHold() {
  let hold: { target: number; sinceMs: number; version?: string } | null = null;
  let glide: { from: number; startMs: number } | null = null;
  let output: number | null = null;

  function next({ time, nowMs, playing, version }: RoomTime): number {
    if (hold) {
      const distance = Math.abs(time - hold.target);
      const isConfirmed =
        distance <= CONFIRMED_SECONDS && (version === undefined || version !== hold.version);
      if (!isConfirmed && nowMs - hold.sinceMs < TIMEOUT_MS) return hold.target;
      if (distance <= LONGEST_GLIDE_SECONDS) glide = { from: hold.target, startMs: nowMs };
      hold = null;
    } else if (!glide && !playing && output !== null) {
      const distance = Math.abs(time - output);
      if (distance > STANDSTILL_SECONDS && distance <= LONGEST_GLIDE_SECONDS)
        glide = { from: output, startMs: nowMs };
    }
    if (glide && nowMs - glide.startMs >= GLIDE_MS) glide = null;
    if (!glide) return time;
    const easedOut = 1 - (1 - (nowMs - glide.startMs) / GLIDE_MS) ** 3;
    return glide.from + (time - glide.from) * easedOut;
  }

  return {
    commit(target: number, sinceMs: number, version?: string): void {
      hold = { target, sinceMs, version };
      glide = null;
    },
    /** Returns the time to show. */
    apply(room: RoomTime): number {
      output = next(room);
      return output;
    },
  };
}
