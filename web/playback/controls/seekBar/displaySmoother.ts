import { clamp } from "../../../lib/numbers";

/** How far the shown time may run ahead of the true time. */
const MAX_LEAD_SECONDS = 0.15;
const JUMP_SECONDS = 1;
/** A smaller step back is absorbed by waiting. */
const BACKWARD_TOLERANCE_SECONDS = 0.25;
/** Speed factor per second of error. */
const SLEW_GAIN = 2;
const SPEED = { min: 0.5, max: 1.5 };
const MAX_STEP_SECONDS = 0.25;

interface TimeSample {
  trueTime: number;
  nowMs: number;
  playing: boolean;
  /** Another version is another timeline. */
  version?: string;
  duration: number;
}

/** Turns a time that advances in steps into one that moves evenly, and never backwards between two jumps. */
export function createDisplaySmoother() {
  let last: TimeSample | undefined;
  let shown = 0;

  return (sample: TimeSample): number => {
    const { trueTime, nowMs, playing, version, duration } = sample;
    const error = trueTime - shown;
    const hasLooped = last !== undefined && duration > 0 && last.trueTime - trueTime > duration / 2;
    const hasJumped = error > JUMP_SECONDS || -error > BACKWARD_TOLERANCE_SECONDS;
    if (!last || !playing || version !== last.version || hasLooped || hasJumped) {
      shown = trueTime;
    } else {
      const step = clamp((nowMs - last.nowMs) / 1000, 0, MAX_STEP_SECONDS);
      const speed = clamp(1 + SLEW_GAIN * error, SPEED.min, SPEED.max);
      shown = Math.max(shown, Math.min(shown + step * speed, trueTime + MAX_LEAD_SECONDS));
    }
    last = sample;
    return clamp(shown, 0, duration > 0 ? duration : Number.POSITIVE_INFINITY);
  };
}
