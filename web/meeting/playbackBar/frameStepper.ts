import { clampBeforeEnd } from "../../playback/sync/frameMath";

/** A step this soon after the last one starts from its target: the player isn't there yet. */
const STEP_CHAIN_WINDOW_MS = 300;
/** Until then, so does one whose player stands where an earlier step began or led to: the service replies slowly. */
const STEP_REPLY_WINDOW_MS = 1000;
const SAME_POSITION_SECONDS = 0.002;
const STEP_SEND_INTERVAL_MS = 100;

export type StepDirection = "forward" | "backward";

/** What a step needs of a file's player. Times are seconds. */
export interface Steppable {
  duration: number;
  position: number;
  frameDuration: number;
  send(target: number): void;
}

/** Counts every step, and sends at most one command per interval, with the latest target. */
export function createFrameStepper() {
  let last: { target: number; atMs: number } | undefined;
  /** Where the steps of the current chain began and led to. */
  let passed: number[] = [];
  let sentAtMs = Number.NEGATIVE_INFINITY;
  let pending: ReturnType<typeof setTimeout> | undefined;

  return {
    step(direction: StepDirection, player: Steppable, pressedAtMs: number): void {
      const { duration, frameDuration: frame } = player;
      if (!(duration > 0)) return;
      const sinceLastMs = pressedAtMs - (last?.atMs ?? Number.NEGATIVE_INFINITY);
      const isOnItsWay = passed.some((at) => Math.abs(at - player.position) <= SAME_POSITION_SECONDS);
      // After a standstill of the page, the next press comes before the timer.
      const isChained =
        pending !== undefined || sinceLastMs < (isOnItsWay ? STEP_REPLY_WINDOW_MS : STEP_CHAIN_WINDOW_MS);
      const position = (isChained ? last?.target : undefined) ?? player.position;
      // At the end of the file the position lies past the last frame, which is the one on screen.
      const from = clampBeforeEnd(position, duration, frame);
      const target = clampBeforeEnd(from + (direction === "forward" ? frame : -frame), duration, frame);
      last = { target, atMs: pressedAtMs };
      passed = isChained ? [...passed, target] : [player.position, target];

      const send = () => {
        pending = undefined;
        sentAtMs = performance.now();
        player.send(target);
      };
      clearTimeout(pending);
      if (performance.now() - sentAtMs >= STEP_SEND_INTERVAL_MS) send();
      else pending = setTimeout(send, STEP_SEND_INTERVAL_MS);
    },
    dispose: () => clearTimeout(pending),
  };
}
