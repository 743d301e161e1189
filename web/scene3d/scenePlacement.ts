import { type Object3D, type PerspectiveCamera, Vector3 } from "three";
import type { ModelOrientation } from "../realtime/events/scenes";
import { type CameraControls, isDistance, mirisOrientationRegistry as registry } from "./orientationRegistry";
import { fitCameraToBounds, measureSceneBounds, type StreamBounds } from "./sceneGeometry";

const FRAMING_RETRY_MS = 250;
const FRAMING_RETRY_WINDOW_MS = 30_000;
/** Of the framed distance. Nearer to the centre a wheel seems dead, and farther away the scene is a dot. */
const NEAREST = 1 / 40;
const FARTHEST = 4;

/** A function is asked once the scene is there. */
type Initially<Value> = Value | null | (() => Value | null);

export interface PlacementInput {
  initialOrientation?: Initially<ModelOrientation>;
  initialCameraDistance?: Initially<number>;
}

const read = <Value>(initially: Initially<Value> | undefined): Value | null | undefined =>
  initially instanceof Function ? initially() : initially;

interface PlacedScene {
  camera: PerspectiveCamera;
  orbit: CameraControls & { minDistance: number; maxDistance: number };
  modelRoot: Object3D;
  stream: Object3D & { getBounds(): StreamBounds };
  isImmersive(): boolean;
}

/** Centres the model, points the camera at it and turns it to the initial view, once its size is known. */
export class ScenePlacement {
  isFramed = false;
  private isCentred = false;
  private isTurned = false;
  private isDisposed = false;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private retryingSince: number | undefined;

  constructor(
    private readonly scene: PlacedScene,
    private readonly input: () => PlacementInput,
  ) {}

  readonly place = (): void => {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
    if (this.isDisposed) return;
    this.centre();
    if (this.isFramed) this.turnInitially();
    else if (!this.frame()) this.retry();
  };

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.retryTimer);
  }

  /** Puts the content's centre at the root's origin, around which the model then turns. */
  private centre(): void {
    if (this.isCentred) return;
    const { modelRoot, stream } = this.scene;
    const box = this.measureUnturned();
    if (box.isEmpty()) return;
    stream.position.sub(box.getCenter(new Vector3()).sub(modelRoot.position));
    this.isCentred = true;
    modelRoot.updateWorldMatrix(true, true);
    this.turnInitially();
  }

  private frame(): boolean {
    const { camera, orbit, isImmersive } = this.scene;
    if (isImmersive() || !fitCameraToBounds(camera, orbit, this.measureUnturned())) return false;
    const framedDistance = camera.position.distanceTo(orbit.target);
    registry.setFramedDefaultDistance(framedDistance);
    orbit.minDistance = framedDistance * NEAREST;
    orbit.maxDistance = framedDistance * FARTHEST;
    const distance = read(this.input().initialCameraDistance);
    if (isDistance(distance)) registry.setCameraDistance(camera, orbit, distance);
    this.isFramed = true;
    this.turnInitially();
    return true;
  }

  private retry(): void {
    this.retryingSince ??= performance.now();
    if (performance.now() - this.retryingSince > FRAMING_RETRY_WINDOW_MS) return;
    this.retryTimer ??= setTimeout(this.place, FRAMING_RETRY_MS);
  }

  private turnInitially(): void {
    const orientation = this.isTurned ? null : read(this.input().initialOrientation);
    if (!orientation) return;
    this.isTurned = true;
    registry.setModelOrientation(orientation.x, orientation.y, orientation.z);
  }

  /** Without the model's rotation, so that every participant gets the same framing. */
  private measureUnturned() {
    const { modelRoot, stream } = this.scene;
    const rotation = modelRoot.quaternion.clone();
    modelRoot.quaternion.identity();
    const box = measureSceneBounds(modelRoot, stream.getBounds());
    modelRoot.quaternion.copy(rotation);
    return box;
  }
}
