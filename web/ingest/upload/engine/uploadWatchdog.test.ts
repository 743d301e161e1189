import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startUploadWatchdog, uploadWatchdogSettings } from "./uploadWatchdog";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[string, Record<number, "hide" | "show" | "progress">, number]>([
  ["three minutes after the last progress", { 100: "progress" }, 280],
  ["a minute after a long-hidden page is shown", { 10: "hide", 610: "show" }, 670],
  ["as usual if it then makes progress", { 10: "hide", 610: "show", 640: "progress" }, 820],
  ["without grace after a short hiding", { 170: "hide", 200: "show" }, 200],
])("stalls once, %s", (_rule, events, stalledAtSecond) => {
  const doc = Object.assign(new EventTarget(), { hidden: false });
  const startedAt = performance.now();
  const stalls: number[] = [];
  let progressAt = startedAt;
  startUploadWatchdog({
    ...uploadWatchdogSettings(),
    doc,
    lastProgressAt: () => progressAt,
    step: () => "encoding",
    isOver: () => false,
    onStall: () => stalls.push((performance.now() - startedAt) / 1000),
  });
  for (let second = 1; second <= 1_200; second += 1) {
    vi.advanceTimersByTime(1000);
    const event = events[second];
    if (event === "progress") progressAt = performance.now();
    else if (event)
      Object.assign(doc, { hidden: event === "hide" }).dispatchEvent(new Event("visibilitychange"));
  }
  expect(stalls).toEqual([stalledAtSecond]);
});
