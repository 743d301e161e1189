import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SimulatedVideo } from "../testing/simulatedVideo";
import { watchPausedFrame } from "./watchPausedFrame";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "debug").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

function seekWatched(expectedPosition: () => number) {
  const video = new SimulatedVideo();
  watchPausedFrame(video.element, { frameDuration: () => 0.04, expectedPosition });
  video.currentTime = 20.02;
  return video;
}

test.each([
  ["is left alone when its frame is presented", true, [20.02]],
  ["is repeated once when it is not", false, [20.02, expect.closeTo(20.022, 5)]],
])("a seek of a paused element %s", (_name, presentsAfterSeek, seeks) => {
  const video = Object.assign(
    seekWatched(() => 20.02),
    { presentsAfterSeek },
  );
  vi.advanceTimersByTime(5000);
  expect(video.seeks).toEqual(seeks);
});

test.each([
  ["is repeated twice at most", 20.02, 3],
  ["stays when the room has moved too", 5, 1],
])("a seek that the browser reverts %s", (_name, expected, count) => {
  const video = seekWatched(() => expected);
  for (let reverts = 0; reverts < 5; reverts++) {
    vi.advanceTimersByTime(450);
    video.slip(5 - video.currentTime);
  }
  expect(video.seeks).toEqual(Array(count).fill(20.02));
});
