import { expect, test } from "vitest";
import { PausePositionTracker } from "./pausePositionTracker";

/** A playing element that has presented the frames at 10 s and 10.04 s, at 1000 ms and 1040 ms. */
function setUp(frameRate?: string) {
  const video = Object.assign(new EventTarget(), {
    currentTime: 10.09,
    paused: false,
    dataset: { frameRate },
  });
  const element = video as unknown as HTMLVideoElement;
  const tracker = new PausePositionTracker();
  tracker.attach(element);
  tracker.noteFrame(10, 1000, null);
  tracker.noteFrame(10.04, 1040, null);
  return { video, element, tracker };
}

test("a pause is reported at the middle of the frame that was on screen", () => {
  const { video, element, tracker } = setUp();
  expect(tracker.pausePositionAt(1039, element)).toBeCloseTo(10.02);
  expect(tracker.pausePositionAt(1041, element)).toBeCloseTo(10.06);
  video.currentTime = 10.7;
  expect(tracker.pausePositionAt(1041, element)).toBe(10.7);
});

test("dropped frames do not lengthen the frame duration, even when every second one is dropped", () => {
  const { tracker } = setUp();
  tracker.noteFrame(10.12, 1120, null);
  expect(tracker.frameDuration()).toBeCloseTo(0.04, 5);
  expect(setUp("50").tracker.frameDuration()).toBe(0.02);
});

test.each([
  ["follows a frame that is still presented", null, 10.1],
  ["ignores one that the snap cover hides", 1050, 10.06],
])("a held press %s, however long it is held", (_name, coveredAt, position) => {
  const { element, tracker } = setUp();
  tracker.notePress(1045, element);
  expect(tracker.pressPosition(null)).toBeNull();
  tracker.noteHeldPress(1045, element, { coveredAt });
  tracker.noteFrame(10.08, 1100, null, 1100);
  expect(tracker.pressPosition(1045)).toBeCloseTo(position);
  expect(tracker.pressPosition(null)).toBeCloseTo(position);
});
