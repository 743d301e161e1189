// @vitest-environment jsdom
import { EventDispatcher } from "three";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { mirisOrientationRegistry as registry } from "./orientationRegistry";
import { SceneGestures } from "./sceneGestures";

// Its renderer starts to load WebAssembly, and fails when this file's globals are gone before that has ended. The scene
// service's own control reports no change either.
vi.mock("./sceneSdk", async () => {
  const { EventDispatcher } = await import("three");
  return {
    ObjectRotateControl: class extends EventDispatcher<{ start: object; end: object }> {
      constructor() {
        super();
        drag = this;
      }
      dispose() {}
    },
  };
});

class Orbit extends EventDispatcher<{ start: object; end: object }> {
  dispose() {}
}

let drag: EventDispatcher<{ start: object; end: object }>;
let distance = 0;
let reported: number[];
let turns: number[];
let orbit: Orbit;
let gestures: SceneGestures;

/** Orbit controls report each notch of a wheel as a whole gesture. */
function turnWheel(to: number): void {
  orbit.dispatchEvent({ type: "start" });
  distance = to;
  orbit.dispatchEvent({ type: "end" });
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(registry, "currentCameraDistance").mockImplementation(() => distance);
  reported = [];
  turns = [];
  orbit = new Orbit();
  const targets = { orbit, isImmersive: () => false } as unknown as ConstructorParameters<
    typeof SceneGestures
  >[0];
  gestures = new SceneGestures(targets, () => ({
    onModelOrientationEnd: ({ y }) => turns.push(y),
    onCameraZoomEnd: (to) => reported.push(to),
  }));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it("reports a turning wheel ten times a second, and where it stopped", () => {
  for (let notch = 1; notch <= 20; notch++) {
    turnWheel(notch);
    vi.advanceTimersByTime(15);
  }
  vi.advanceTimersByTime(100);
  expect(reported.length).toBeLessThanOrEqual(4);
  expect(reported.at(-1)).toBe(20);
});

it("doesn't end a pinch that has begun meanwhile", () => {
  turnWheel(5);
  orbit.dispatchEvent({ type: "start" });
  vi.advanceTimersByTime(1000);
  expect(reported).toEqual([]);
  orbit.dispatchEvent({ type: "end" });
  vi.advanceTimersByTime(100);
  expect(reported).toEqual([5]);
});

it("reports the last zoom of a scene that is closed", () => {
  turnWheel(7);
  gestures.dispose();
  expect(reported).toEqual([7]);
});

it("reports how the model turns while it is dragged, and no more afterwards", () => {
  const model = { x: 0, y: 0, z: 0 };
  vi.spyOn(registry, "readModelOrientation").mockImplementation(() => ({ ...model }));
  drag.dispatchEvent({ type: "start" });
  for (model.y = 1; model.y <= 3; model.y++) vi.advanceTimersToNextFrame();
  drag.dispatchEvent({ type: "end" });
  vi.advanceTimersByTime(100);
  expect(turns).toEqual([1, 2, 3, 4]);
});
