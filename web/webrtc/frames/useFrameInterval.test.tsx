// @vitest-environment jsdom
import { act, type RefObject } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { useFrameInterval } from "./useFrameInterval";

class ScriptedVideo {
  readonly element = document.createElement("video");
  private look: VideoFrameRequestCallback = () => {};
  private state = { paused: false, seeking: false };

  constructor() {
    Object.defineProperties(this.element, {
      paused: { get: () => this.state.paused },
      seeking: { get: () => this.state.seeking },
      requestVideoFrameCallback: { value: (look: VideoFrameRequestCallback) => (this.look = look) },
      cancelVideoFrameCallback: { value: () => (this.look = () => {}) },
    });
  }

  present(mediaTime: number, state: Partial<typeof this.state> = {}): void {
    this.state = { paused: false, seeking: false, ...state };
    this.look(0, { mediaTime } as VideoFrameCallbackMetadata);
  }
}

let secondsOfFrame = () => 0;

function Player({ videoRef }: { videoRef: RefObject<HTMLVideoElement> }) {
  secondsOfFrame = useFrameInterval({ videoRef, videoReady: true }).getFrameIntervalSeconds;
  return null;
}

test("takes the shortest step of the playing video for a frame's length, unless the rate is known", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const video = new ScriptedVideo();
  const videoRef = { current: video.element };
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Player videoRef={videoRef} />));
  expect(secondsOfFrame()).toBe(1 / 30);

  for (const mediaTime of [1, 1.08, 1.12, 1.42]) video.present(mediaTime);
  video.present(1.43, { seeking: true });
  video.present(1.44);
  expect(secondsOfFrame()).toBeCloseTo(0.04);

  video.element.dataset.frameRate = "50";
  expect(secondsOfFrame()).toBe(0.02);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
