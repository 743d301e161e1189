import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { attachSnapCover, isSnapCoverArmed } from "./snapCover";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A paused element at 5 s, with a cover. */
function covered({ isProtected = false } = {}) {
  let onFrame: VideoFrameRequestCallback | undefined;
  const video = Object.assign(new EventTarget(), {
    paused: true,
    seeking: false,
    currentTime: 5,
    requestVideoFrameCallback(callback: VideoFrameRequestCallback) {
      onFrame = callback;
      return 1;
    },
    cancelVideoFrameCallback() {
      onFrame = undefined;
    },
  });
  const cover = { isShown: false, paints: 0 };
  const element = video as unknown as HTMLVideoElement;
  attachSnapCover(element, {
    enabled: () => !isProtected,
    paint: () => ++cover.paints > 0,
    show: () => Object.assign(cover, { isShown: true }),
    hide: () => Object.assign(cover, { isShown: false }),
    log: () => {},
  });
  return {
    cover,
    isArmed: () => isSnapCoverArmed(element),
    fire: (...events: string[]) => events.map((event) => video.dispatchEvent(new Event(event))),
    present(afterMs: number, mediaTime: number) {
      vi.advanceTimersByTime(afterMs);
      const callback = onFrame;
      onFrame = undefined;
      callback?.(0, { mediaTime } as VideoFrameCallbackMetadata);
    },
  };
}

it("adopts an early frame, covers a late one, and uncovers when the seek back has landed", () => {
  const { cover, fire, present } = covered();
  fire("playback-pausing-press");
  present(30, 5.02);
  expect(cover).toEqual({ isShown: false, paints: 2 });
  present(30, 5.04);
  expect(cover).toEqual({ isShown: true, paints: 2 });
  vi.advanceTimersByTime(1400);
  fire("seeking", "seeked");
  present(1400, 5.2);
  expect(cover.isShown, "the seek has its own time limit").toBe(true);
  present(10, 5.01);
  expect(cover.isShown).toBe(false);
});

it("isn't armed right after a seek, but still covers the next seek for a limited time", () => {
  const { cover, fire, isArmed } = covered();
  fire("seeked");
  vi.advanceTimersByTime(800);
  fire("playback-pausing-press");
  expect(isArmed()).toBe(false);
  fire("seeking");
  expect(cover.isShown).toBe(true);
  vi.advanceTimersByTime(1500);
  expect(cover.isShown).toBe(false);
});

it("never covers protected video", () => {
  const { cover, fire } = covered({ isProtected: true });
  fire("playback-pausing-press", "seeking");
  expect(cover).toEqual({ isShown: false, paints: 0 });
});
