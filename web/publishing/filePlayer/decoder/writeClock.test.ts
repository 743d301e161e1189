import { expect, test } from "vitest";
import { WriteClock } from "./writeClock";

const FRAME_MS = 40;

test("frames that play are evenly spaced, however late each one was written", () => {
  const clock = new WriteClock();
  const latenessMs = (frame: number) => (frame % 7 === 3 ? 14 : frame % 3);
  const times = Array.from({ length: 200 }, (_, frame) =>
    clock.next(10_000 + frame * FRAME_MS + latenessMs(frame), frame * (FRAME_MS / 1000)),
  );
  const gaps = times.slice(1).map((time, index) => time - (times[index] ?? 0));
  expect(Math.min(...gaps)).toBeGreaterThanOrEqual(FRAME_MS - 3);
  expect(Math.max(...gaps)).toBeLessThanOrEqual(FRAME_MS + 3);
  // A seek, and then a still.
  expect(clock.next(30_000, 3)).toBeGreaterThanOrEqual(30_000 - 5);
  const still = Array.from({ length: 30 }, (_, write) => clock.next(30_040 + write * 33, 3) - write * 33);
  expect(new Set(still).size).toBeGreaterThan(3);
});
