// @vitest-environment jsdom
import { Box3, Group, PerspectiveCamera, Vector3 } from "three";
import { afterEach, expect, it, vi } from "vitest";
import { mirisOrientationRegistry as registry } from "./orientationRegistry";
import { computeVrPlacement, fitCameraToBounds } from "./sceneGeometry";

const box = (width: number, height: number, depth: number) =>
  new Box3().setFromCenterAndSize(new Vector3(1, 0, 0), new Vector3(width, height, depth));
const cameraAt = (x: number, y: number, z: number) => {
  const camera = new PerspectiveCamera();
  camera.position.set(x, y, z);
  return camera;
};

afterEach(() => void vi.useRealTimers());

it("frames a box from where the camera stands", () => {
  const camera = cameraAt(1, 0, 9);
  expect(fitCameraToBounds(camera, null, box(2, 1, 0.5))).toBe(true);
  expect([...camera.position.toArray(), camera.near, camera.far]).toEqual([1, 0, 4, 0.004, 40]);
  expect(fitCameraToBounds(camera, null, box(0, 0, 0))).toBe(false);
  expect(fitCameraToBounds(camera, null, new Box3())).toBe(false);
  expect(camera.position.z).toBe(4);
});

it.each([
  ["a large model stays as far away as it was", box(2, 1, 0.5), 4, 4],
  ["a small one keeps clear of the eyes", box(0.5, 0.5, 0.5), 1, 1.633],
  ["one of unknown size", new Box3(), 1, 5],
])("places %s in VR", (_rule, bounds, distanceNow, distance) => {
  const root = new Group();
  root.position.x = 1;
  const placement = computeVrPlacement(cameraAt(1, 0, distanceNow), root, bounds);
  expect(placement.distance).toBeCloseTo(distance, 3);
  const centre = placement.center.clone().add(placement.offset).toArray();
  expect(centre.map((value) => Number(value.toFixed(3)))).toEqual([0, 1.6, -Number(distance.toFixed(3))]);
});

it("turns the latest scene, starting each animation where the last one was cut off", () => {
  vi.useFakeTimers();
  const [below, top] = [new Group(), new Group()];
  for (const root of [below, top]) registry.registerModelRoot(root);
  const animation = { animate: true, durationMs: 100, easing: "linear" } as const;
  registry.setModelOrientation(0, 1, 0, animation);
  vi.advanceTimersByTime(50);
  const halfway = top.rotation.y;
  expect(halfway).toBeGreaterThan(0.3);
  expect(halfway).toBeLessThan(0.7);
  registry.setModelOrientation(0, 0, 0, animation);
  expect(top.rotation.y).toBe(halfway);
  vi.advanceTimersByTime(200);
  expect([top.rotation.y, below.rotation.y]).toEqual([0, 0]);

  registry.unregisterModelRoot(top);
  registry.setModelOrientation(0, 2, 0);
  expect([top.rotation.y, below.rotation.y]).toEqual([0, 2]);
  registry.unregisterModelRoot(below);
  expect(registry.readModelOrientation()).toBeNull();
});

it("moves a camera along its line of sight, and not while the rig refuses", () => {
  const camera = cameraAt(0, 0, 3);
  const controls = { target: new Vector3(), update: () => {} };
  let isPresenting = false;
  registry.registerCameraRig(camera, controls, { shouldSkipApply: () => isPresenting });
  registry.setFramedDefaultDistance(3);
  registry.applyCameraDistance(5);
  for (const distance of [0, -1, Number.NaN, Number.POSITIVE_INFINITY])
    registry.applyCameraDistance(distance);
  expect(camera.position.toArray()).toEqual([0, 0, 5]);
  isPresenting = true;
  registry.applyCameraDistance(7);
  expect(registry.currentCameraDistance()).toBe(5);
  registry.registerCameraRig(camera, controls);
  expect(registry.applyFramedDefaultDistance()).toBe(3);
  registry.unregisterCameraRig(camera, controls);
  expect(registry.currentCameraDistance()).toBeNull();
});
