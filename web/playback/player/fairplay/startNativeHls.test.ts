// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startNativeHls } from "./startNativeHls";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openElement(duration = Number.NaN) {
  const state = { duration, currentTime: 0, readyState: 0, src: "", plays: 0 };
  const video = Object.assign(new EventTarget(), state, {
    play() {
      video.plays += 1;
      return Promise.resolve();
    },
  });
  return video;
}

function start(video: ReturnType<typeof openElement>, startPosition: number) {
  const source = { isCurrent: true, ready: 0 };
  startNativeHls({
    video: video as unknown as HTMLMediaElement,
    manifestUrl: "a.m3u8",
    startPosition,
    wantPlay: () => true,
    ensureCookie: () => Promise.reject(new Error("refused")),
    isCurrent: () => source.isCurrent,
    onFragReady: () => {
      source.ready += 1;
    },
  });
  return source;
}

test.each([
  [0.3, 0],
  [0.6, 0.6],
  [Number.NaN, 0],
])("an element that has its source goes to %s only when that is worth a jump", (position, time) => {
  const video = openElement(60);
  const { ready } = start(video, position);
  expect([ready, video.plays, video.currentTime]).toEqual([1, 1, time]);
});

test("a new source plays from its position, and says once that it is ready", async () => {
  const video = openElement();
  const source = start(video, 12);
  await vi.advanceTimersByTimeAsync(0);
  expect(video.src).toBe("a.m3u8");
  video.dispatchEvent(new Event("canplay"));
  expect([video.currentTime, video.plays, source.ready]).toEqual([12, 0, 0]);
  video.dispatchEvent(new Event("seeked"));
  await vi.advanceTimersByTimeAsync(20_000);
  expect([video.plays, source.ready]).toEqual([1, 1]);
});

test("a source that never starts is waited for 10 s; a replaced one does nothing more", async () => {
  const [silent, replaced] = [openElement(), openElement()];
  const sources = [start(silent, 0), start(replaced, 0)] as const;
  await vi.advanceTimersByTimeAsync(9_999);
  sources[1].isCurrent = false;
  replaced.dispatchEvent(new Event("canplay"));
  expect(sources[0].ready).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect([sources[0].ready, sources[1].ready, replaced.plays]).toEqual([1, 0, 0]);
});
