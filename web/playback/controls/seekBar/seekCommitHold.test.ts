import { expect, it } from "vitest";
import { createSeekCommitHold } from "./seekCommitHold";

type Frame = [nowMs: number, time: number, version: string, shown: number];

it.each<[rule: string, target: number | null, frames: Frame[]]>([
  [
    "a new record near the target releases the thumb, which glides there",
    30,
    [
      [100, 10, "a", 30],
      [200, 30.2, "b", 30],
      [325, 30.2, "b", 30.175],
      [450, 30.2, "b", 30.2],
    ],
  ],
  [
    "the old record confirms nothing, even near the target",
    30,
    [
      [100, 30.2, "a", 30],
      [1900, 30.2, "a", 30],
    ],
  ],
  [
    "without a confirmation the thumb goes back",
    30,
    [
      [1999, 10, "b", 30],
      [2000, 10, "b", 10],
    ],
  ],
  [
    "a small correction while paused glides",
    null,
    [
      [0, 10, "a", 10],
      [10, 11, "b", 10],
      [260, 11, "b", 11],
    ],
  ],
  [
    "a large one jumps",
    null,
    [
      [0, 10, "a", 10],
      [10, 12, "b", 12],
    ],
  ],
])("%s", (_rule, target, frames) => {
  const hold = createSeekCommitHold();
  if (target !== null) hold.commit(target, 0, "a");
  for (const [nowMs, time, version, shown] of frames) {
    expect(hold.apply({ time, nowMs, version, playing: false }), `at ${nowMs} ms`).toBeCloseTo(shown);
  }
});
