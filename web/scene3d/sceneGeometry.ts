import { Box3, type Object3D, type PerspectiveCamera, Vector3 } from "three";
import type { CameraControls } from "./orientationRegistry";

/** Metres; the nearest that a model comes to the viewer's eyes in VR. */
const VR_CLEARANCE_M = 1.2;
const VR_EYE_HEIGHT_M = 1.6;
/** For a model whose size isn't known yet. */
const VR_FALLBACK_DISTANCE_M = 5;

export type Triple = [number, number, number];

/** In the coordinates of the stream's parent. */
export interface StreamBounds {
  min: Triple;
  max: Triple;
  size: Triple;
  center: Triple;
}

/** The world-space box of everything under the root; empty while nothing is there. */
export function measureSceneBounds(root: Object3D, stream?: StreamBounds): Box3 {
  root.updateWorldMatrix(true, true);
  const box = new Box3().setFromObject(root);
  if (!box.isEmpty() || !stream || Math.max(...stream.size) <= 0) return box;
  return new Box3(new Vector3(...stream.min), new Vector3(...stream.max)).applyMatrix4(root.matrixWorld);
}

/** Frames a box without changing the direction of view. Returns false when there is nothing to frame. */
export function fitCameraToBounds(
  camera: PerspectiveCamera,
  controls: CameraControls | null,
  box: Box3,
): boolean {
  if (box.isEmpty()) return false;
  const distance = 2 * Math.max(...box.getSize(new Vector3()));
  if (distance === 0) return false;
  const center = box.getCenter(new Vector3());
  const direction = camera.position.clone().sub(center);
  if (direction.lengthSq() === 0) direction.set(0, 0, 1);
  camera.position.copy(center).add(direction.setLength(distance));
  camera.lookAt(center);
  camera.near = distance * 0.001;
  camera.far = distance * 10;
  camera.updateProjectionMatrix();
  controls?.target.copy(center);
  controls?.update();
  return true;
}

/** Where a model goes when VR begins: in front of the viewer, at the height of their eyes. */
export function computeVrPlacement(
  camera: PerspectiveCamera,
  root: Object3D,
  box: Box3,
  clearance = VR_CLEARANCE_M,
  eyeHeight = VR_EYE_HEIGHT_M,
) {
  const measured = !box.isEmpty();
  const center = measured ? box.getCenter(new Vector3()) : root.getWorldPosition(new Vector3());
  const radius = measured ? box.getSize(new Vector3()).length() / 2 : 0;
  const current = camera.position.distanceTo(center);
  const distance = Math.max(current, measured ? radius + clearance : VR_FALLBACK_DISTANCE_M);
  return { offset: new Vector3(0, eyeHeight, -distance).sub(center), center, distance, measured };
}
