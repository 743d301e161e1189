import type { Object3D, PerspectiveCamera, Vector3 } from "three";
import type { ModelOrientation } from "../realtime/events/scenes";

// Imports only types of the 3D library, so that a page without a scene doesn't load it.

const DEFAULT_DURATION_MS = 280;
/** Radians; a smaller turn is not worth an animation. */
const LEAST_ANIMATED_ANGLE = 1e-4;

interface ModelRootOptions {
  /** Called after every change that the registry makes. */
  onAfterOrientationChange?(): void;
  /** While this returns true, nothing is animated. */
  shouldApplyImmediately?(): boolean;
}

interface ModelRoot extends ModelRootOptions {
  root: Object3D;
}

export interface CameraControls {
  target: Vector3;
  update(): unknown;
}

interface CameraRig {
  camera: PerspectiveCamera;
  controls: CameraControls;
  /** Between camera and target, as the automatic framing left them. */
  framedDefaultDistance: number | null;
  /** While this returns true, distances are not applied. */
  shouldSkipApply?(): boolean;
}

interface OrientationChange {
  animate?: boolean;
  durationMs?: number;
  easing?: "linear" | "easeOut";
}

/** The last registered of each kind is the active one. */
let modelRoots: ModelRoot[] = [];
let cameraRigs: CameraRig[] = [];
let frame = 0;

const cancelAnimation = () => cancelAnimationFrame(frame);
const activeRoot = () => modelRoots.at(-1);
const activeRig = () => cameraRigs.at(-1);

export const isDistance = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;

/** Moves the camera along its line of sight. */
export function setCameraDistance(
  camera: PerspectiveCamera,
  controls: CameraControls | null,
  distance: number,
): void {
  if (!isDistance(distance)) return;
  const target = controls?.target.clone() ?? camera.position.clone().set(0, 0, 0);
  const offset = camera.position.clone().sub(target);
  if (offset.lengthSq() === 0) offset.set(1, 1, 1);
  camera.position.copy(target).add(offset.setLength(distance));
  camera.lookAt(target);
  controls?.update();
}

function applyCameraDistance(distance: number): void {
  const rig = activeRig();
  if (rig && !rig.shouldSkipApply?.()) setCameraDistance(rig.camera, rig.controls, distance);
}

function setModelOrientation(x: number, y: number, z: number, change: OrientationChange = {}): void {
  const active = activeRoot();
  if (!active) return;
  cancelAnimation();
  const finish = ({ root, onAfterOrientationChange }: ModelRoot) => {
    root.rotation.set(x, y, z);
    onAfterOrientationChange?.();
  };
  const start = active.root.quaternion.clone();
  const goal = start.clone().setFromEuler(active.root.rotation.clone().set(x, y, z));
  const isAnimated = change.animate && !active.shouldApplyImmediately?.();
  if (!isAnimated || start.angleTo(goal) < LEAST_ANIMATED_ANGLE) {
    finish(active);
    return;
  }

  const { durationMs = 0, easing } = change;
  const duration = durationMs > 0 ? durationMs : DEFAULT_DURATION_MS;
  const startedAt = performance.now();
  const step = () => {
    const current = activeRoot();
    if (!current) return;
    const progress = Math.min(1, (performance.now() - startedAt) / duration);
    if (progress === 1) {
      finish(current);
      return;
    }
    const eased = easing === "linear" ? progress : 1 - (1 - progress) ** 3;
    current.root.quaternion.slerpQuaternions(start, goal, eased);
    current.onAfterOrientationChange?.();
    frame = requestAnimationFrame(step);
  };
  frame = requestAnimationFrame(step);
}

/** Turns the model and moves the camera of whichever scene is on screen. */
export const mirisOrientationRegistry = {
  /** A function is called after every change. Without a root, all are forgotten. */
  registerModelRoot(root: Object3D | null, options: ModelRootOptions | (() => void) = {}): void {
    cancelAnimation();
    const given = typeof options === "function" ? { onAfterOrientationChange: options } : options;
    modelRoots = root ? [...modelRoots.filter((entry) => entry.root !== root), { root, ...given }] : [];
  },
  unregisterModelRoot(root: Object3D): void {
    if (!modelRoots.some((entry) => entry.root === root)) return;
    cancelAnimation();
    modelRoots = modelRoots.filter((entry) => entry.root !== root);
  },
  readModelOrientation(): ModelOrientation | null {
    const rotation = activeRoot()?.root.rotation;
    return rotation ? { x: rotation.x, y: rotation.y, z: rotation.z } : null;
  },
  setModelOrientation,

  /** Without a camera or its controls, all are forgotten. */
  registerCameraRig(
    camera: PerspectiveCamera | null,
    controls: CameraControls | null,
    options: Pick<CameraRig, "shouldSkipApply"> = {},
  ): void {
    if (!camera || !controls) {
      cameraRigs = [];
      return;
    }
    const isSame = (rig: CameraRig) => rig.camera === camera && rig.controls === controls;
    const framedDefaultDistance = cameraRigs.find(isSame)?.framedDefaultDistance ?? null;
    cameraRigs = [
      ...cameraRigs.filter((rig) => !isSame(rig)),
      { camera, controls, framedDefaultDistance, ...options },
    ];
  },
  unregisterCameraRig(camera: PerspectiveCamera, controls: CameraControls): void {
    cameraRigs = cameraRigs.filter((rig) => rig.camera !== camera || rig.controls !== controls);
  },
  setFramedDefaultDistance(distance: number): void {
    const rig = activeRig();
    if (rig && isDistance(distance)) rig.framedDefaultDistance = distance;
  },
  getFramedDefaultDistance: (): number | null => activeRig()?.framedDefaultDistance ?? null,
  currentCameraDistance(): number | null {
    const rig = activeRig();
    const distance = rig?.camera.position.distanceTo(rig.controls.target);
    return isDistance(distance) ? distance : null;
  },
  applyCameraDistance,
  applyFramedDefaultDistance(): number | null {
    const distance = activeRig()?.framedDefaultDistance ?? null;
    if (distance !== null) applyCameraDistance(distance);
    return distance;
  },
  setCameraDistance,
};
