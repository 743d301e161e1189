import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SimulatedVideo } from "../../sync/testing/simulatedVideo";
import { createDriftCorrector, type DriftCorrectorDeps } from "./driftCorrector";
import { rateCostOf } from "./learnedCosts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "debug").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

const wait = (ms: number) => vi.advanceTimersByTime(ms);

/** An element that has been playing for a second. */
function setUp(deps: Partial<DriftCorrectorDeps> = {}) {
  const video = new SimulatedVideo();
  const corrector = createDriftCorrector(video.element, {
    canRate: () => true,
    rateCostlyEngine: () => false,
    hold: () => false,
    ...deps,
  });
  void video.play();
  wait(1000);
  const correctBy = (behind: number) =>
    corrector.correct({ to: video.currentTime + behind, elementTime: video.currentTime, uploading: false })
      .kind;
  return { video, corrector, correctBy };
}

test("a nudge runs until the element has caught up", () => {
  const { video, correctBy } = setUp();
  correctBy(0.5);
  wait(9000);
  expect(video.playbackRate).toBe(1.05);
  wait(2000);
  expect(video.playbackRate).toBe(1);
  expect(video.currentTime).toBeCloseTo(12.5, 1);
  expect(video.seeks).toEqual([]);
});

test("a pause ends a nudge, but a rate that somebody else has set stays", () => {
  const { video, corrector, correctBy } = setUp();
  correctBy(0.5);
  video.pause();
  void video.play();
  wait(1);
  expect(video.playbackRate).toBe(1);
  correctBy(0.5);
  video.playbackRate = 2;
  corrector.dispose();
  expect(video.playbackRate).toBe(2);
});

test("a seek teaches its cost, and a correction in its cooldown is made afterwards", () => {
  const { video, corrector, correctBy } = setUp();
  Object.assign(video, { seekMs: 350, firesWaiting: false });
  correctBy(3);
  wait(1000);
  expect(corrector.seekCost()).toBeCloseTo((0.15 + 0.35) / 2, 1);
  const roomTime = video.currentTime + 3;
  expect(correctBy(3)).toBe("none");
  wait(2000);
  expect(video.seeks).toHaveLength(2);
  expect(video.currentTime).toBeCloseTo(roomTime + 2, 0);
});

test("corrects nothing during somebody else's seek, nor for a second after it", () => {
  const { video, correctBy } = setUp();
  video.currentTime = 20;
  const kinds = [10, 900, 200].map((ms) => wait(ms) && correctBy(3));
  expect(kinds).toEqual(["none", "none", "seek"]);
});

test("after a slow load it waits for a filling buffer", () => {
  const { video, correctBy } = setUp();
  video.ranges = [];
  video.currentTime = 20;
  wait(3000);
  video.ranges = [[20, 22]];
  wait(1100);
  video.ranges = [[20, 24]];
  expect(correctBy(3)).toBe("none");
  video.ranges = [[20, 30]];
  wait(1500);
  expect(video.seeks).toHaveLength(2);
  expect(video.currentTime).toBeCloseTo(20 + 3 + 2.6, 0);
});

test("an unbuffered seek aims past the learned load time, and the next drift is nudged", () => {
  const { video, corrector, correctBy } = setUp();
  video.ranges = [];
  video.currentTime = 20;
  wait(2000);
  video.ranges = [[20, 26]];
  wait(5000);
  expect(corrector.missCost()).toBeCloseTo(2, 1);
  const roomTime = video.currentTime + 2;
  expect(correctBy(2)).toBe("seek");
  expect(video.currentTime).toBeCloseTo(roomTime + 2.25, 1);
  video.ranges = [[20, 60]];
  wait(2000);
  expect(correctBy(-2)).toBe("rate");
});

test("WebKit starts from high costs, and lets a small drift pass right after a play", () => {
  const { video, correctBy } = setUp({ rateCostlyEngine: () => true });
  expect(rateCostOf(video.element)).toBe(0.3);
  expect(correctBy(0.25)).toBe("none");
  wait(6000);
  expect(correctBy(0.25)).toBe("seek");
});
