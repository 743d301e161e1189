import { clamp } from "../../../lib/numbers";

const SMOOTHER_DEFAULTS = {
  /** How far the shown time may run ahead of the true time. */
  maxLeadSec: 0.15,
  snapJumpSec: 1,
  /** A smaller step back is absorbed by waiting. */
  backwardToleranceSec: 0.25,
  /** Speed factor per second of error. */
  slewGain: 2,
  minSpeed: 0.5,
  maxSpeed: 1.5,
  maxStepSec: 0.25,
};

interface TimeSample {
  trueTime: number;
  nowMs: number;
  playing: boolean;
  rate?: number;
  /** Another version is another timeline. */
  version?: string;
  duration: number;
}

/** Turns a time that advances in steps into one that moves evenly, and never backwards between two jumps. */
export function createDisplaySmoother(options: Partial<typeof SMOOTHER_DEFAULTS> = {}) {
  const tuning = { ...SMOOTHER_DEFAULTS, ...options };
  let last: TimeSample | undefined;
  let shown = 0;

  return (sample: TimeSample): number => {
    const { trueTime, nowMs, playing, rate = 1, version, duration } = sample;
    const error = trueTime - shown;
    const hasLooped = last !== undefined && duration > 0 && last.trueTime - trueTime > duration / 2;
    const hasJumped = error > tuning.snapJumpSec || -error > tuning.backwardToleranceSec;
    if (!last || !playing || version !== last.version || hasLooped || hasJumped) {
      shown = trueTime;
    } else {
      const step = clamp((nowMs - last.nowMs) / 1000, 0, tuning.maxStepSec);
      const speed = clamp(1 + tuning.slewGain * error, tuning.minSpeed, tuning.maxSpeed);
      shown = Math.max(shown, Math.min(shown + step * rate * speed, trueTime + tuning.maxLeadSec * rate));
    }
    last = sample;
    return clamp(shown, 0, duration > 0 ? duration : Number.POSITIVE_INFINITY);
  };
}
