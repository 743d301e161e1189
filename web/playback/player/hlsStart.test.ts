// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { startNativeHls, waitFirstFragment } from "./hlsStart";

const START_SECONDS = 20;

/** An element at `currentTime`, whose `seeked` the test sends. */
function open(currentTime: number, duration: number) {
  const video = document.createElement("video");
  const seeks: number[] = [];
  Object.defineProperty(video, "duration", { value: duration });
  Object.defineProperty(video, "currentTime", {
    get: () => currentTime,
    set: (seconds: number) => seeks.push(seconds),
  });
  vi.spyOn(video, "play").mockResolvedValue();
  const onFragReady = vi.fn();
  const facts = { isCurrent: true };
  startNativeHls({
    video,
    manifestUrl: "https://media.example/film.m3u8",
    startPosition: START_SECONDS,
    wantPlay: () => true,
    ensureCookie: async () => {},
    isCurrent: () => facts.isCurrent,
    onFragReady,
  });
  return { video, seeks, onFragReady, facts };
}

test.each([
  ["near its start", 20.3, []],
  ["away from it", 20.6, [START_SECONDS]],
])("a source that is loaded and stands %s begins at once", (_where, currentTime, expected) => {
  const { video, seeks, onFragReady } = open(currentTime, 60);
  expect([seeks, onFragReady.mock.calls.length]).toEqual([expected, 1]);
  expect(video.play).toHaveBeenCalledOnce();
});

test("a new source is ready where it was to begin, or after ten seconds, but not once it is replaced", async () => {
  vi.useFakeTimers();
  const [sought, silent, replaced] = [open(0, Number.NaN), open(0, Number.NaN), open(0, Number.NaN)];
  await vi.advanceTimersByTimeAsync(0);
  sought.video.dispatchEvent(new Event("canplay"));
  expect([sought.seeks, sought.onFragReady.mock.calls.length]).toEqual([[START_SECONDS], 0]);
  sought.video.dispatchEvent(new Event("seeked"));
  replaced.facts.isCurrent = false;
  await vi.advanceTimersByTimeAsync(10_000);
  const ready = [sought, silent, replaced].map(({ onFragReady }) => onFragReady.mock.calls.length);
  expect(ready).toEqual([1, 1, 0]);
  vi.useRealTimers();
});

test("the wait for a fragment ends with the first data or after four seconds, unless it is cancelled", () => {
  vi.useFakeTimers();
  const hls = { on() {}, off() {} };
  const waits = ["data", "nothing", "cancelled"].map(() => {
    const video = document.createElement("video");
    const onReady = vi.fn();
    return { video, onReady, cancel: waitFirstFragment(hls, video, () => true, onReady) };
  });
  const ready = () => waits.map(({ onReady }) => onReady.mock.calls.length);
  waits[2]?.cancel();
  const [first] = waits;
  first?.video.dispatchEvent(new Event("canplay"));
  expect(ready(), "the element has no frame yet").toEqual([0, 0, 0]);
  Object.defineProperty(first?.video, "readyState", { value: 2 });
  first?.video.dispatchEvent(new Event("canplay"));
  expect(ready()).toEqual([1, 0, 0]);
  vi.advanceTimersByTime(4000);
  expect(ready()).toEqual([1, 1, 0]);
  vi.useRealTimers();
});
