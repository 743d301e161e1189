import type { Object3D, PerspectiveCamera, Vector3 } from "three";
import type { ModelOrientation } from "../realtime/events/scenes";

// Imports only types of the 3D library, so that a page without a scene doesn't load it.

/** Radians; a smaller turn is not worth an animation. */
const LEAST_ANIMATED_ANGLE = 1e-4;

export interface CameraControls {
  target: Vector3;
  update(): unknown;
}

interface SceneRig {
  modelRoot: Object3D;
  camera: PerspectiveCamera;
  orbit: CameraControls;
  /** While this returns true, nothing is animated, and distances are not applied. */
  isImmersive(): boolean;
  /** Called after every turn that the registry makes. */
  onTurned?(): void;
  /** Between camera and target, as the automatic framing left them. */
  framedDefaultDistance?: number;
}

interface TurnAnimation {
  durationMs: number;
  isLinear?: boolean;
}

/** The last registered is the active one. */
let rigs: SceneRig[] = [];
let frame = 0;

const activeRig = () => rigs.at(-1);

export const isDistance = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;

/** Turns the model and moves the camera of whichever scene is on screen. */
export const mirisOrientationRegistry = {
  /** Returns what removes the scene. */
  register(rig: SceneRig): () => void {
    cancelAnimationFrame(frame);
    rigs = [...rigs, rig];
    return () => {
      cancelAnimationFrame(frame);
      rigs = rigs.filter((entry) => entry !== rig);
    };
  },

  readModelOrientation(): ModelOrientation | null {
    const rotation = activeRig()?.modelRoot.rotation;
    return rotation ? { x: rotation.x, y: rotation.y, z: rotation.z } : null;
  },
  setModelOrientation({ x, y, z }: ModelOrientation, animation?: TurnAnimation): void {
    const rig = activeRig();
    if (!rig) return;
    cancelAnimationFrame(frame);
    const { modelRoot } = rig;
    const finish = () => {
      modelRoot.rotation.set(x, y, z);
      rig.onTurned?.();
    };
    const start = modelRoot.quaternion.clone();
    const goal = start.clone().setFromEuler(modelRoot.rotation.clone().set(x, y, z));
    if (!animation || rig.isImmersive() || start.angleTo(goal) < LEAST_ANIMATED_ANGLE) {
      finish();
      return;
    }

    const { durationMs, isLinear } = animation;
    const startedAt = performance.now();
    const step = () => {
      const progress = Math.min(1, (performance.now() - startedAt) / durationMs);
      if (progress === 1) {
        finish();
        return;
      }
      modelRoot.quaternion.slerpQuaternions(start, goal, isLinear ? progress : 1 - (1 - progress) ** 3);
      rig.onTurned?.();
      frame = requestAnimationFrame(step);
    };
    frame = requestAnimationFrame(step);
  },

  setFramedDefaultDistance(distance: number): void {
    const rig = activeRig();
    if (rig && isDistance(distance)) rig.framedDefaultDistance = distance;
  },
  getFramedDefaultDistance: (): number | null => activeRig()?.framedDefaultDistance ?? null,
  currentCameraDistance(): number | null {
    const rig = activeRig();
    const distance = rig?.camera.position.distanceTo(rig.orbit.target);
    return isDistance(distance) ? distance : null;
  },
  applyCameraDistance(distance: number): void {
    const rig = activeRig();
    if (rig && !rig.isImmersive()) setCameraDistance(rig.camera, rig.orbit, distance);
  },
};

/** Moves the camera along its line of sight. */
export function setCameraDistance(camera: PerspectiveCamera, orbit: CameraControls, distance: number): void {
  if (!isDistance(distance)) return;
  const { target } = orbit;
  const offset = camera.position.clone().sub(target);
  if (offset.lengthSq() === 0) offset.set(1, 1, 1);
  camera.position.copy(target).add(offset.setLength(distance));
  camera.lookAt(target);
  orbit.update();
}
