import { EventEmitter } from "node:events";
import type Hls from "hls.js";
import { expect, test, vi } from "vitest";
import { SimulatedVideo } from "../sync/testing/simulatedVideo";
import { watchElementPace, watchLoadingPace } from "./watchLoadingPace";

test("a connection is too slow once three segments in a row load more slowly than they play", () => {
  const hls = new EventEmitter();
  const paces: boolean[] = [];
  watchLoadingPace(hls as unknown as Hls, (isTooSlow) => paces.push(isTooSlow));
  for (const loadMs of [2100, 2100, 500, 2100, 2100, 2100, 1900]) {
    const stats = { loading: { start: 10_000, end: 10_000 + loadMs } };
    hls.emit("hlsFragLoaded", "hlsFragLoaded", { frag: { type: "main", duration: 2, stats } });
  }
  expect(paces).toEqual([false, false, false, false, false, true, false]);
});

test.each([
  ["too slow while less arrives than it plays", 0.5, 60, [true]],
  ["fast enough while more does", 1.5, 60, [false]],
  ["not blamed for a film that is still being uploaded", 0.5, Number.POSITIVE_INFINITY, []],
])("an element that loads its film itself is %s", async (_rule, secondsPerSecond, duration, expected) => {
  vi.useFakeTimers();
  const video = Object.assign(new SimulatedVideo(), { ranges: [[0, 1]], duration });
  const paces: boolean[] = [];
  const watch = new AbortController();
  watchElementPace(video.element, (pace) => paces.push(pace), watch.signal);
  await video.play();
  for (let seconds = 0; seconds < 15; seconds += 0.5) {
    await vi.advanceTimersByTimeAsync(500);
    video.ranges = [[0, 1 + seconds * secondsPerSecond]];
    video.fire("progress");
  }
  expect([...new Set(paces)]).toEqual(expected);
  vi.useRealTimers();
});
