import { afterEach, expect, test, vi } from "vitest";
import { createDownloadWatchdog } from "./downloadWatchdog";

afterEach(() => vi.useRealTimers());

test.each<[rule: string, steps: Record<number, number | "start" | "stop">, stalls: [string, number][]]>([
  ["no first progress", { 0: "start" }, [["no-first-progress", 60]]],
  ["a first progress of no bytes counts", { 0: "start", 5: 0 }, [["no-progress-advance", 35]]],
  ["only growth restarts the wait", { 0: "start", 5: 7, 20: 9, 30: 9, 40: 8 }, [["no-progress-advance", 50]]],
  ["progress after the stop is ignored", { 0: "start", 5: 7, 10: "stop", 15: 9 }, []],
  ["a download that nobody watches", { 5: 7 }, []],
  [
    "fires once per start",
    { 0: "start", 70: 7, 110: "start" },
    [
      ["no-first-progress", 60],
      ["no-first-progress", 60],
    ],
  ],
])("%s", (_rule, steps, expected) => {
  vi.useFakeTimers();
  const stalls: [string, number][] = [];
  const watchdog = createDownloadWatchdog({
    onStall: (stall) => stalls.push([stall.reason, stall.secondsSinceStart]),
  });
  for (let second = 0; second < 200; second++) {
    const step = steps[second];
    if (typeof step === "number") watchdog.tick({ transferred: step });
    else if (step) watchdog[step]();
    vi.advanceTimersByTime(1_000);
  }
  expect(stalls).toEqual(expected);
});
