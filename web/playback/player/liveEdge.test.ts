import { EventEmitter } from "node:events";
import Hls from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { attachLiveEdgeController } from "./liveEdge";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function liveStream(targetLatency = 0.5) {
  const hls = Object.assign(new EventEmitter(), { targetLatency, latency: 0, liveSyncPosition: 0 });
  const video = Object.assign(new EventTarget(), { currentTime: 0, readyState: 4 });
  const jumps: number[] = [];
  let second = 0;
  attachLiveEdgeController(hls as unknown as Hls, video as unknown as HTMLMediaElement, {
    onJump: () => jumps.push(second),
  });
  /** One playlist update a second, at this latency. */
  function run(seconds: number, latency: number, gain = latency - 0.5) {
    for (const end = second + seconds; second < end; second++) {
      Object.assign(hls, { latency, liveSyncPosition: video.currentTime + gain });
      hls.emit(Hls.Events.LEVEL_UPDATED, "", { details: { live: true, targetduration: 2 } });
      vi.advanceTimersByTime(1000);
    }
  }
  return { hls, video, jumps, run };
}

test("a connection that cannot hold live jumps at once, then ever more rarely", () => {
  const { jumps, run } = liveStream();
  run(200, 8);
  expect(jumps).toEqual([0, 10, 30, 70, 130, 190]);
});

test("an outage after holding live jumps despite the cooldown", () => {
  const { video, jumps, run } = liveStream();
  run(11, 8);
  run(10, 1);
  video.dispatchEvent(new Event("waiting"));
  run(3, 4);
  video.dispatchEvent(new Event("playing"));
  run(1, 7);
  expect(jumps).toEqual([0, 10, 24]);
});

test("a jump that gains less than a second is not made", () => {
  const { jumps, run } = liveStream();
  run(5, 8, 0.8);
  expect(jumps).toEqual([]);
});

test("the target rises with a viewer far behind, is capped, and steps down in calm", () => {
  const { hls, run } = liveStream();
  run(1, 3.5);
  expect(hls.targetLatency).toBe(1);
  hls.targetLatency = 5;
  const targets = [1, 10, 10, 10, 10].map((seconds) => {
    run(seconds, 0.6);
    return hls.targetLatency;
  });
  expect(targets).toEqual([3, 2, 1, 0.5, 0.5]);
});
