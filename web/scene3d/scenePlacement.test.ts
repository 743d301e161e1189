// @vitest-environment jsdom
import { Box3, BoxGeometry, Group, Mesh, PerspectiveCamera, Vector3 } from "three";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { mirisOrientationRegistry as registry } from "./orientationRegistry";
import type { StreamBounds } from "./sceneGeometry";
import { ScenePlacement } from "./scenePlacement";

const NO_BOUNDS: StreamBounds = { min: [0, 0, 0], max: [0, 0, 0], size: [0, 0, 0], center: [0, 0, 0] };

/** A scene that has yet to load: a block, 4 m long, whose middle lies 3 m beside the origin. */
function buildScene() {
  const camera = new PerspectiveCamera();
  camera.position.set(1, 1, 1);
  const orbit = { target: new Vector3(), update() {}, minDistance: 0, maxDistance: Infinity };
  const modelRoot = new Group();
  const stream = Object.assign(new Group(), { getBounds: () => NO_BOUNDS });
  modelRoot.add(stream);
  registry.registerCameraRig(camera, orbit);
  registry.registerModelRoot(modelRoot);
  const vr = { isOn: false };
  const placement = new ScenePlacement(
    { camera, orbit, modelRoot, stream, isImmersive: () => vr.isOn },
    () => ({
      initialOrientation: () => ({ x: 0, y: 1, z: 0 }),
      initialCameraDistance: () => 20,
    }),
  );
  return {
    placement,
    vr,
    modelRoot,
    distance: () => camera.position.distanceTo(orbit.target),
    load() {
      const block = new Mesh(new BoxGeometry(4, 1, 1));
      block.position.x = 3;
      stream.add(block);
    },
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("waits for the model's size, and then shows it centred as the room sees it", () => {
  const { placement, modelRoot, distance, load } = buildScene();
  placement.place();
  vi.advanceTimersByTime(5_000);
  expect(placement.isFramed).toBe(false);
  load();
  vi.advanceTimersByTime(250);
  expect(placement.isFramed).toBe(true);
  expect([modelRoot.rotation.y, distance(), registry.getFramedDefaultDistance()]).toEqual([
    1,
    expect.closeTo(20),
    expect.closeTo(8),
  ]);
  expect(new Box3().setFromObject(modelRoot).getCenter(new Vector3()).length()).toBeCloseTo(0);
});

it("stops retrying after 30 s, but frames a model that loads later", () => {
  const { placement, load } = buildScene();
  placement.place();
  vi.advanceTimersByTime(31_000);
  load();
  vi.advanceTimersByTime(5_000);
  expect(placement.isFramed).toBe(false);
  placement.place();
  expect(placement.isFramed).toBe(true);
});

it("frames a model that loaded during VR once the session has ended", () => {
  const { placement, vr, load } = buildScene();
  vr.isOn = true;
  load();
  placement.place();
  vi.advanceTimersByTime(1_000);
  expect(placement.isFramed).toBe(false);
  vr.isOn = false;
  vi.advanceTimersByTime(250);
  expect(placement.isFramed).toBe(true);
});
