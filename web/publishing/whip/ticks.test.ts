import { afterEach, expect, test, vi } from "vitest";
import { createTicks } from "./ticks";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each(["before the start", "after it"])("a worker that is refused %s leaves the page's timer", (when) => {
  vi.useFakeTimers();
  const refused: { onerror?(): void } = { onerror: undefined };
  vi.stubGlobal("Worker", function makeWorker() {
    return Object.assign(refused, { postMessage() {}, terminate() {} });
  });
  const tick = vi.fn();
  const ticks = createTicks(tick, 40);
  if (when === "before the start") refused.onerror?.();
  ticks.start();
  if (when === "after it") refused.onerror?.();
  vi.advanceTimersByTime(400);
  ticks.end();
  vi.advanceTimersByTime(400);
  expect(tick).toHaveBeenCalledTimes(10);
});
