import { listen } from "../../../lib/listen";
import { isFiniteNumber } from "../../../lib/numbers";
import { PAUSE_SEEK_CONSTANTS } from "./pauseSeekConstants";

interface SeekRevertWatch {
  target: number;
  /** When its seek began, on the monotonic clock. */
  at: number;
  corrections: number;
  notBefore: number;
}

export interface SeekRevertGuard {
  onSeeking(): void;
  cancel(): void;
  dispose(): void;
}

/** The upper bound grows with time, since the element may have played on. */
const isNear = ({ target, at }: SeekRevertWatch, position: number, now: number) =>
  position >= target - PAUSE_SEEK_CONSTANTS.revertSlackSeconds &&
  position <= target + (now - at) / 1000 + PAUSE_SEEK_CONSTANTS.revertSlackSeconds;

/**
 * Repeats a seek that the browser silently takes back shortly after it was made, as long as the element is
 * still `expected` there.
 */
export function createSeekRevertGuard(
  element: HTMLMediaElement,
  { expected }: { expected?: () => number | null },
): SeekRevertGuard {
  let watch: SeekRevertWatch | null = null;
  let pendingCorrection: { target: number; count: number } | null = null;
  let checks: ReturnType<typeof setInterval> | undefined;

  function close(): void {
    watch = null;
    clearInterval(checks);
  }

  function open(target: number, at: number, corrections: number): void {
    close();
    watch = {
      target,
      at,
      corrections,
      notBefore: at + PAUSE_SEEK_CONSTANTS.correctionSpacingMs * corrections,
    };
    checks = setInterval(check, PAUSE_SEEK_CONSTANTS.revertCheckMs);
  }

  /** Null when the room has moved elsewhere, which makes the element's new position legitimate. */
  function stillExpected(current: SeekRevertWatch, now: number): number | null {
    const position = expected?.();
    return isFiniteNumber(position) && isNear(current, position, now) ? position : null;
  }

  function reseek({ target, at, corrections }: SeekRevertWatch, to: number, now: number): void {
    const count = corrections + 1;
    console.debug(
      `[seek-revert] seek to ${target.toFixed(3)} s reverted to ${element.currentTime.toFixed(3)} s after ${(now - at).toFixed(0)} ms — re-seeking ${to.toFixed(3)} (${count}/${PAUSE_SEEK_CONSTANTS.maxCorrections})`,
    );
    pendingCorrection = { target: to, count };
    close();
    element.currentTime = to;
  }

  function check(): void {
    if (!watch) return;
    const now = performance.now();
    const position = element.currentTime;
    const isExpired = now - watch.at > PAUSE_SEEK_CONSTANTS.revertWatchMs;
    if (!isExpired && isNear(watch, position, now)) return;
    const to = isExpired ? null : stillExpected(watch, now);
    if (to === null) {
      close();
    } else if (watch.corrections >= PAUSE_SEEK_CONSTANTS.maxCorrections) {
      console.debug(
        `[seek-revert] seek to ${watch.target.toFixed(3)} s still reverted (${position.toFixed(3)} s) — giving up`,
      );
      close();
    } else if (now >= watch.notBefore) {
      reseek(watch, to, now);
    }
  }

  function onSeeking(): void {
    if (!expected) return;
    const now = performance.now();
    const position = element.currentTime;
    const correction = pendingCorrection;
    pendingCorrection = null;
    if (correction && Math.abs(position - correction.target) <= PAUSE_SEEK_CONSTANTS.ownCorrectionSeconds) {
      open(position, now, correction.count);
      return;
    }
    const to = watch && !isNear(watch, position, now) ? stillExpected(watch, now) : null;
    if (!watch || to === null || Math.abs(to - position) <= PAUSE_SEEK_CONSTANTS.revertSlackSeconds)
      open(position, now, 0);
    else if (watch.corrections < PAUSE_SEEK_CONSTANTS.maxCorrections && now >= watch.notBefore)
      reseek(watch, to, now);
    else close();
  }

  function cancel(): void {
    pendingCorrection = null;
    close();
  }

  const stopListening = listen(element, { timeupdate: check });
  return {
    onSeeking,
    cancel,
    dispose() {
      cancel();
      stopListening();
    },
  };
}
