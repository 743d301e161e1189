import type { Object3D, PerspectiveCamera } from "three";
import type { OrbitControls } from "three/addons/controls/OrbitControls.js";
import type { ModelOrientation } from "../realtime/events/scenes";
import { mirisOrientationRegistry as registry } from "./orientationRegistry";
import { ObjectRotateControl } from "./sceneSdk";

/** A wheel turns in steps, and each would be a message to everybody. */
const ZOOM_REPORT_INTERVAL_MS = 100;

export interface GestureInput {
  onModelOrientationLocalStart?(): void;
  /** After the last `onModelOrientationEnd` of the drag. */
  onModelOrientationLocalEnd?(): void;
  /** With each frame of a drag, and at its end. */
  onModelOrientationEnd?(orientation: ModelOrientation): void;
  onCameraZoomLocalStart?(): void;
  onCameraZoomEnd?(distance: number): void;
  enableRotate?: boolean;
  enableZoom?: boolean;
}

interface GestureTargets {
  camera: PerspectiveCamera;
  orbit: OrbitControls;
  modelRoot: Object3D;
  canvas: HTMLCanvasElement;
  isImmersive(): boolean;
}

/** Zooms the camera and turns the model by wheel, pinch and drag, and reports both. */
export class SceneGestures {
  private isZooming = false;
  private zoomedTo: number | null = null;
  private zoomReport: ReturnType<typeof setTimeout> | undefined;
  private rotation: ObjectRotateControl | null = null;
  private turnFrame = 0;

  constructor(
    private readonly targets: GestureTargets,
    private readonly input: () => GestureInput,
  ) {
    const { orbit } = targets;
    orbit.addEventListener("start", () => {
      this.isZooming = true;
      input().onCameraZoomLocalStart?.();
    });
    orbit.addEventListener("end", () => this.endZoom());
    this.applySettings();
  }

  /** Call after `enableRotate` or `enableZoom` has changed, and when VR begins or ends. */
  readonly applySettings = (): void => {
    const { enableRotate = true, enableZoom = true } = this.input();
    const isImmersive = this.targets.isImmersive();
    Object.assign(this.targets.orbit, { enabled: !isImmersive, enableZoom });
    if (!enableRotate || isImmersive) this.endRotation();
    else this.rotation ??= this.createRotation();
  };

  dispose(): void {
    if (this.zoomReport) this.reportZoom();
    this.endRotation();
    this.targets.orbit.dispose();
  }

  private endRotation(): void {
    cancelAnimationFrame(this.turnFrame);
    this.rotation?.dispose();
    this.rotation = null;
  }

  private endZoom(): void {
    // The orbit controls also report the end of a press that only turned the model.
    if (!this.isZooming) return;
    this.isZooming = false;
    this.zoomedTo = registry.currentCameraDistance();
    this.zoomReport ??= setTimeout(() => this.reportZoom(), ZOOM_REPORT_INTERVAL_MS);
  }

  private reportZoom(): void {
    clearTimeout(this.zoomReport);
    this.zoomReport = undefined;
    // A pinch that has begun meanwhile reports its own end.
    if (!this.isZooming && this.zoomedTo !== null) this.input().onCameraZoomEnd?.(this.zoomedTo);
  }

  private createRotation(): ObjectRotateControl {
    const { modelRoot, camera, canvas } = this.targets;
    const rotation = new ObjectRotateControl([modelRoot], camera, canvas);
    const report = () => {
      const orientation = registry.readModelOrientation();
      if (orientation) this.input().onModelOrientationEnd?.(orientation);
    };
    // The control tells when a drag begins and ends, but not how the model turns meanwhile.
    const follow = () => {
      report();
      this.turnFrame = requestAnimationFrame(follow);
    };
    rotation.addEventListener("start", () => {
      this.input().onModelOrientationLocalStart?.();
      this.turnFrame = requestAnimationFrame(follow);
    });
    rotation.addEventListener("end", () => {
      cancelAnimationFrame(this.turnFrame);
      report();
      this.input().onModelOrientationLocalEnd?.();
    });
    return rotation;
  }
}
