import type { PlayerEvent, PlayerSnapshot } from "../../../playback/sync/playerAdapter";

// An HLS element does not always fire "ended": its playlist may still be open, or longer than its media.
// So the end is also recognised by the position and the buffer. All times are seconds.

export interface EndVerdict {
  atEnd: boolean;
  /** The position has left the end, so the next end counts again. */
  rearm: boolean;
}

type Snapshot = Pick<PlayerSnapshot, "currentTime" | "duration" | "bufferedEnd" | "ended" | "loop">;
type EventType = PlayerEvent["type"];

const once = (atEnd: boolean): EndVerdict => ({ atEnd, rearm: false });

/** The element holds the whole file, as far as the file's length is known. */
const isWhole = ({ duration }: Snapshot, fullDuration?: number) =>
  !fullDuration || duration >= fullDuration - 0.5;

export function endByElementState(snapshot: Snapshot, event: EventType, fullDuration?: number): EndVerdict {
  const { currentTime, duration, bufferedEnd, ended } = snapshot;
  const isDrained =
    ["ended", "waiting", "stalled"].includes(event) ||
    bufferedEnd === null ||
    bufferedEnd - currentTime < 0.5 ||
    currentTime >= duration - 0.2;
  const isInLastSecond = isWhole(snapshot, fullDuration) && duration > 2 && currentTime >= duration - 1;
  return { atEnd: ended || (isInLastSecond && isDrained), rearm: currentTime < duration - 1 };
}

/** The element claims to be longer than what the service serves. */
export function endByServerDuration(
  { duration }: Snapshot,
  {
    displayTime,
    authDuration,
    progressive,
  }: { displayTime: number; authDuration?: number; progressive: boolean },
): EndVerdict {
  if (!authDuration || progressive) return once(false);
  return once(duration > authDuration + 1 && displayTime >= authDuration);
}

export function endByBufferDrain(
  snapshot: Snapshot,
  {
    displayTime,
    fullDuration,
    progressive,
  }: { displayTime: number; fullDuration?: number; progressive: boolean },
): EndVerdict {
  const { currentTime, duration, bufferedEnd, loop } = snapshot;
  const length = fullDuration || duration;
  if (!(length > 0) || progressive || loop || bufferedEnd === null) return once(false);
  return once(isWhole(snapshot, fullDuration) && displayTime > length - 1 && bufferedEnd - currentTime < 0.1);
}

export function endByEndedEvent(snapshot: Snapshot, event: EventType, fullDuration?: number): EndVerdict {
  const { currentTime, duration, bufferedEnd } = snapshot;
  const length = fullDuration || duration;
  const isStarved = currentTime > length - 1 && (bufferedEnd ?? 0) - currentTime < 0.5;
  return once(length > 0 && (event === "ended" || (isWhole(snapshot, fullDuration) && isStarved)));
}

export function endByPosition({ currentTime, duration, ended }: Snapshot, fullDuration?: number): EndVerdict {
  const length = fullDuration || duration;
  if (!(length >= 2)) return once(false);
  const atEnd = ended || currentTime >= length - 0.5;
  return { atEnd, rearm: !atEnd };
}
