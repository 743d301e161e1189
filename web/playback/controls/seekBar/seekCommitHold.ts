const HOLD_DEFAULTS = {
  /** The room confirms the target when it is this close to it. */
  confirmTolSec: 0.5,
  timeoutMs: 2000,
  glideMs: 250,
  /** A larger jump is shown at once. */
  glideMaxSec: 1.5,
};
const STANDSTILL_SECONDS = 0.001;

interface RoomTime {
  time: number;
  nowMs: number;
  playing: boolean;
  version?: string;
}

/** Keeps the thumb where it was dropped until the room has followed, then glides to the room's time. */
export function createSeekCommitHold(options: Partial<typeof HOLD_DEFAULTS> = {}) {
  const { confirmTolSec, timeoutMs, glideMs, glideMaxSec } = { ...HOLD_DEFAULTS, ...options };
  let hold: { target: number; sinceMs: number; version?: string } | null = null;
  let glide: { from: number; startMs: number } | null = null;
  let output: number | null = null;

  function next({ time, nowMs, playing, version }: RoomTime): number {
    if (hold) {
      const distance = Math.abs(time - hold.target);
      const isConfirmed = distance <= confirmTolSec && (version === undefined || version !== hold.version);
      if (!isConfirmed && nowMs - hold.sinceMs < timeoutMs) return hold.target;
      if (distance <= glideMaxSec) glide = { from: hold.target, startMs: nowMs };
      hold = null;
    } else if (!glide && !playing && output !== null) {
      const distance = Math.abs(time - output);
      if (distance > STANDSTILL_SECONDS && distance <= glideMaxSec) glide = { from: output, startMs: nowMs };
    }
    if (glide && nowMs - glide.startMs >= glideMs) glide = null;
    if (!glide) return time;
    const easedOut = 1 - (1 - (nowMs - glide.startMs) / glideMs) ** 3;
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
