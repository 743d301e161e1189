import { expect, test, vi } from "vitest";
import { withWorkTimeout } from "./withWorkTimeout";

test("work outlasts a sleep, after which a timer that is overdue fires once", async () => {
  vi.useFakeTimers();
  const outcome = vi.fn();
  withWorkTimeout(new Promise(() => {}), 120_000, () => new Error("too long")).catch(outcome);
  await vi.advanceTimersToNextTimerAsync();
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(outcome).toHaveBeenCalledWith(new Error("too long"));
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test("a hidden page, whose timers fire once a minute, doesn't wait twelve times as long", async () => {
  vi.useFakeTimers();
  const outcome = vi.fn();
  let minutes = 0;
  vi.spyOn(performance, "now").mockImplementation(() => 60_000 * minutes++);
  withWorkTimeout(new Promise(() => {}), 30_000, () => new Error("too long")).catch(outcome);
  for (let tick = 0; tick < 6; tick++) await vi.advanceTimersToNextTimerAsync();
  expect(outcome).toHaveBeenCalledOnce();
  vi.restoreAllMocks();
  vi.useRealTimers();
});
