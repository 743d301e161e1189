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
