import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createFrameStepper, type StepDirection } from "./frameStepper";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Steps through 10 s at 25 fps, on a player that never reports a new position. Returns the frames sent. */
function framesSent(
  position: number,
  direction: StepDirection,
  count: number,
  everyMs = 50,
  duration = 10,
  /** How long a busy page takes from one press to the next. */
  heardEveryMs = everyMs,
): number[] {
  const sent: number[] = [];
  const stepper = createFrameStepper();
  const send = (target: number) => sent.push(Math.floor(target * 25 + 0.01));
  const firstMs = performance.now();
  for (let index = 0; index < count; index++) {
    const player = { duration, position, frameDuration: 0.04, send };
    stepper.step(direction, player, firstMs + index * everyMs);
    vi.advanceTimersByTime(heardEveryMs);
  }
  vi.runAllTimers();
  return sent;
}

it.each<[rule: string, steps: Parameters<typeof framesSent>, sent: number[]]>([
  ["ten quick steps are ten frames in six commands", [0.02, "forward", 10], [1, 3, 5, 7, 9, 10]],
  ["slow replies lose no step", [0.02, "forward", 3, 400], [1, 2, 3]],
  ["nor does a page that hears of them late", [0.02, "forward", 3, 50, 10, 3000], [1, 2, 3]],
  ["a late step starts from the player's position", [0.02, "forward", 2, 1000], [1, 1]],
  ["the first frame is the limit", [0, "backward", 1], [0]],
  ["the last frame is the limit", [9.98, "forward", 1], [249]],
  ["also of a duration that was rounded down", [9.94, "forward", 1, 50, 9.9995], [249]],
  ["a step back from the end leaves the last frame", [10, "backward", 1], [248]],
])("%s", (_rule, steps, sent) => expect(framesSent(...steps)).toEqual(sent));

it("counts steps whose replies come more slowly than the presses, and follows somebody else's seek", () => {
  const frames = [10, 10, 10, 11, 12, 100, 101];
  const sent: number[] = [];
  const stepper = createFrameStepper();
  for (const frame of frames) {
    const player = {
      duration: 10,
      position: (frame + 0.5) / 25,
      frameDuration: 0.04,
      send: (target: number) => sent.push(Math.floor(target * 25)),
    };
    stepper.step("forward", player, performance.now());
    vi.advanceTimersByTime(400);
  }
  expect(sent).toEqual([11, 12, 13, 14, 15, 101, 102]);
});

it("counts a step whose command still waits when the page has stood still", () => {
  const clock = vi.spyOn(performance, "now");
  const sent: number[] = [];
  const stepper = createFrameStepper();
  const send = (target: number) => sent.push(Math.floor(target * 25));
  for (const nowMs of [0, 50, 3000]) {
    clock.mockReturnValue(nowMs);
    stepper.step("forward", { duration: 10, position: 0.02, frameDuration: 0.04, send }, nowMs);
  }
  clock.mockRestore();
  expect(sent).toEqual([1, 3]);
});
