// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createPausedFrameOverlay, type PausedFrameOverlay } from "./pausedFrameOverlay";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Step = (overlay: PausedFrameOverlay) => unknown;
const playing: Step = (overlay) => overlay.followPlayback({ isPlaying: true, isBuffering: false });
const paused: Step = (overlay) => overlay.followPlayback({ isPlaying: false, isBuffering: false });
const buffering: Step = (overlay) => overlay.followPlayback({ isPlaying: false, isBuffering: true });
const enter: Step = (overlay) => overlay.enterPausedOverlay();
const step: Step = (overlay) => overlay.freezeForStep();
const seek: Step = (overlay) => overlay.exitPausedOverlay({ seek: true });
const refresh: Step = (overlay) => overlay.refreshPausedOverlay();
const uncover: Step = (overlay) => overlay.refreshPausedOverlay({ uncover: true });
const wait = (ms: number) => () => vi.advanceTimersByTime(ms);

it.each<[rule: string, steps: Step[], isVisible: boolean]>([
  ["a press keeps it up while the room still plays", [playing, enter, playing], true],
  ["resuming drops it", [playing, enter, paused, playing], false],
  ["somebody else's pause doesn't raise it", [playing, paused], false],
  ["a seek drops it", [enter, paused, seek], false],
  ["a step keeps it through its seek", [playing, step, seek, buffering], true],
  ["a step whose seek doesn't end drops it after 3 s", [playing, step, seek, wait(3000)], false],
  ["a refresh uncovers the element", [enter, paused, uncover, paused], false],
  ["a refresh that brings no frame covers it again", [enter, paused, uncover, wait(300)], true],
  [
    "a refresh leaves it uncovered when the room has resumed",
    [enter, paused, uncover, playing, wait(300)],
    false,
  ],
])("%s", (_rule, steps, isVisible) => expect(!run(steps).canvas.hidden).toBe(isVisible));

it.each<[way: string, steps: Step[]]>([
  ["the element's frame", [enter]],
  ["the press picture", [(overlay) => overlay.enterPausedOverlay(document.createElement("canvas"))]],
  ["a refresh", [enter, refresh]],
  ["an uncovered refresh", [enter, uncover, wait(300)]],
])("%s is shown in the stage's colours", (_way, steps) => {
  expect(run(steps).calls.slice(-2)).toEqual(["copy", "match colours"]);
});

function run(steps: Step[]) {
  const calls: string[] = [];
  const canvas = Object.assign(document.createElement("canvas"), {
    hidden: true,
    getContext: () => ({ drawImage: () => calls.push("copy") }),
  });
  const video = { videoWidth: 640, videoHeight: 360 } as HTMLVideoElement;
  const overlay = createPausedFrameOverlay({
    getVideo: () => video,
    getCanvas: () => canvas,
    matchColours: () => calls.push("match colours"),
    describeFrame: () => "",
  });
  for (const step of steps) step(overlay);
  return { canvas, calls };
}
