// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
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

it("reports a video that stands still, later that it is stuck, and nothing for a stream of audio alone", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const after = (ms: number) => {
    act(() => vi.advanceTimersByTime(ms));
    return [host.textContent, onStuck.mock.calls.length];
  };

  act(() => root.render(<Probe />));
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
  act(() => root.unmount());
  vi.useRealTimers();
});
