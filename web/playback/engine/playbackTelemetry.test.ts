import { expect, test } from "vitest";
import { PauseSettleTracker, SyncSampleThrottle } from "./playbackTelemetry";

test("a pause that runs on and jumps back settles 400 ms after its last move", () => {
  const tracker = new PauseSettleTracker();
  tracker.start(10, 1000, 25);
  const samples = [
    [10.04, 1010],
    [10.12, 1050],
    [10, 1100],
    [10.003, 1499],
  ] as const;
  expect(samples.map(([pos, now]) => tracker.sample(pos, now))).toEqual([null, null, null, null]);
  expect(tracker.sample(10, 1500)).toEqual({
    framesFromAnchor: 0,
    runOnFrames: 3,
    jumpBackFrames: 3,
    msToSettle: 100,
    settled: true,
    fps: 25,
    fpsAssumed: false,
  });
  expect(tracker.tracking).toBe(false);
});

test("a steady drift is sent every 30 s, a changed one after 5 s", () => {
  const throttle = new SyncSampleThrottle();
  const seconds = Array.from({ length: 60 }, (_, second) => second);
  const sent = seconds.filter((second) => throttle.shouldSend(second < 32 ? 50 : 350, second * 1000));
  expect(sent).toEqual([0, 30, 35]);
});
