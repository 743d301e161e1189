import { expect, it } from "vitest";
import { createDisplaySmoother } from "./displaySmoother";

const sample = (trueTime: number, nowMs: number, version = "1:1") => ({
  trueTime,
  nowMs,
  playing: true,
  version,
  duration: 60,
});

it("moves on in every frame between the steps of the true time, and never far ahead of it", () => {
  const smooth = createDisplaySmoother();
  const frames = Array.from({ length: 120 }, (_, frame) => {
    const trueTime = 10 + Math.floor((frame * 16) / 250) * 0.25;
    return { trueTime, shown: smooth(sample(trueTime, frame * 16)) };
  });
  const steps = frames.slice(1).map(({ shown }, index) => shown - (frames[index]?.shown ?? 0));
  expect(Math.min(...steps)).toBeGreaterThanOrEqual(0);
  expect(Math.max(...steps), "no jump of a whole step").toBeLessThan(0.025);
  expect(Math.max(...frames.map(({ shown, trueTime }) => shown - trueTime))).toBeLessThan(0.1501);
  expect(frames.at(-1)?.shown).toBeGreaterThan(11.6);
});

it.each<[rule: string, next: ReturnType<typeof sample>, shown: number]>([
  ["a small step back is absorbed", sample(29.8, 16), 30],
  ["a seek back snaps", sample(29.2, 16), 29.2],
  ["a seek ahead snaps", sample(31.5, 16), 31.5],
  ["a new record snaps", sample(29.8, 16, "1:2"), 29.8],
  ["a pause snaps", { ...sample(29.8, 16), playing: false }, 29.8],
])("%s", (_rule, next, shown) => {
  const smooth = createDisplaySmoother();
  smooth(sample(30, 0));
  expect(smooth(next)).toBe(shown);
});
