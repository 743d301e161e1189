// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { pageVisibility } from "../../../platform/pageVisibility";
import { useFrozenPicture, useStuckPicture } from "./useFrozenPicture";

let frames = 1;
let onFrame = () => {};
const video = {
  videoWidth: 1280,
  getVideoPlaybackQuality: () => ({ totalVideoFrames: frames }),
  requestVideoFrameCallback(callback: () => void) {
    onFrame = callback;
    return 1;
  },
  cancelVideoFrameCallback() {},
};
const videoRef = { current: video as unknown as HTMLVideoElement };
const onStuck = vi.fn();

function Probe() {
  const isFrozen = useFrozenPicture(videoRef, true);
  useStuckPicture(isFrozen, onStuck);
  return isFrozen ? "frozen" : "fine";
}

function openProbe() {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  act(() => root.render(<Probe />));
  return (ms: number) => {
    act(() => vi.advanceTimersByTime(ms));
    return [host.textContent, onStuck.mock.calls.length];
  };
}

it("reports a video that stands still, later that it is stuck, and nothing for a stream of audio alone", () => {
  const after = openProbe();
  expect(after(2500)).toEqual(["fine", 0]);
  expect(after(1000)).toEqual(["frozen", 0]);
  frames += 1;
  expect(after(500)).toEqual(["fine", 0]);
  expect(after(4000)).toEqual(["frozen", 0]);
  // In Firefox only the callback tells of a new frame.
  onFrame();
  expect(after(500)).toEqual(["fine", 0]);
  expect(after(4000)).toEqual(["frozen", 0]);
  expect(after(10_000)).toEqual(["frozen", 1]);
  video.videoWidth = 0;
  expect(after(60_000)).toEqual(["fine", 1]);
});

it("follows the picture while the clock is set", () => {
  video.videoWidth = 1280;
  const after = openProbe();
  vi.setSystemTime(Date.now() + 40_000);
  expect(after(500)[0]).toBe("fine");
  pageVisibility.notePageResume();
  vi.setSystemTime(Date.now() - 40_000);
  expect(after(6_500)[0]).toBe("frozen");
});
