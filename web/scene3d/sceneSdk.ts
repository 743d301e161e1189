import { SparkRenderer, SplatFileType, SplatMesh } from "@sparkjsdev/spark";
import {
  Box3,
  BoxGeometry,
  DoubleSide,
  EventDispatcher,
  Mesh,
  MeshBasicMaterial,
  Object3D,
  type Object3DEventMap,
  type PerspectiveCamera,
  Quaternion,
  Raycaster,
  Scene,
  Vector2,
  Vector3,
  type WebGLRenderer,
} from "three";
import { backoffMs } from "../lib/backoff";
import { retry } from "../lib/retry";
import { settings } from "../platform/settings";
import type { StreamBounds } from "./sceneGeometry";

/*
 * The scene service's SDK, as the viewer uses it. Only this file knows how a scene is loaded and drawn: from a
 * ".splat" file of Gaussians.
 */

/** Standard deviations to which a Gaussian is drawn; fewer cost less. */
const SPLAT_EXTENT = Math.sqrt(8);
const IMMERSIVE_SPLAT_EXTENT = Math.sqrt(5);

/** Draws the splats of its scene, with the camera of each frame. */
export class RenderBridge extends SparkRenderer {
  constructor(renderer: WebGLRenderer) {
    super({ renderer, enableLod: false, maxStdDev: SPLAT_EXTENT });
  }

  /** False until the loaded splats are sorted: frames are black up to then. */
  get hasSplats(): boolean {
    return this.activeSplats > 0;
  }
}

export class ThreeScene extends Scene {
  readonly viewerKey: string;
  /** The engine may be used from then on. */
  readonly ready = Promise.resolve();
  readonly miris = {
    /** Switches to rendering for an immersive session, or back. */
    _setXRModeActive: (isActive: boolean, _frameRate?: number, _session?: XRSession) => {
      const bridge = this.children.find((child) => child instanceof RenderBridge);
      if (bridge) bridge.maxStdDev = isActive ? IMMERSIVE_SPLAT_EXTENT : SPLAT_EXTENT;
    },
  };

  constructor({ viewerKey }: { viewerKey: string }) {
    super();
    this.viewerKey = viewerKey;
  }

  override dispose(): void {
    for (const child of this.children) if (child instanceof RenderBridge) child.dispose();
    this.clear();
    super.dispose();
  }
}

const NO_BOUNDS: StreamBounds = { min: [0, 0, 0], max: [0, 0, 0], size: [0, 0, 0], center: [0, 0, 0] };
const retryDelayMs = (attempt: number) => backoffMs(attempt + 1, 1_000, 10_000);
const MEASURED_SPLATS = 20_000;
/** Captured scenes have stray splats far from the subject; this fraction at each end doesn't count. */
const STRAY_FRACTION = 0.005;

interface StreamEvents extends Object3DEventMap {
  streamloaded: object;
  /** The first level of detail has arrived. */
  rootloaded: object;
  /** The file is refused or broken. */
  streamfailed: { error: unknown };
}

/** Loads a scene when it is added under a `ThreeScene`, and ends that when it is removed. */
export class StreamNode extends Object3D<StreamEvents> {
  private readonly ending = new AbortController();
  /**
   * Invisible, so that a plain bounding box of the parent covers the scene. A drag has to hit it, also from inside:
   * near enough, the camera stands in the scene.
   */
  private readonly extent = new Mesh(new BoxGeometry(), new MeshBasicMaterial({ side: DoubleSide }));

  constructor(private readonly stream: { uuid: string; viewerKey: string }) {
    super();
    this.extent.visible = false;
    this.addEventListener("added", () => void this.open());
    this.addEventListener("removed", () => this.ending.abort());
  }

  private async open(): Promise<void> {
    const { uuid, viewerKey } = this.stream;
    const { signal } = this.ending;
    const load = async () => {
      const response = await fetch(`${settings.sceneServiceUrl}/${encodeURIComponent(uuid)}`, {
        headers: { authorization: `Bearer ${viewerKey}` },
        signal,
      });
      if (response.status >= 500) throw new Error("The scene service is out of order");
      return { response, fileBytes: await response.arrayBuffer() };
    };
    try {
      const { response, fileBytes } = await retry(load, { delayMs: retryDelayMs, signal });
      if (!response.ok) throw new Error(`The scene service responded with ${response.status}`);
      const splats = new SplatMesh({ fileBytes, fileType: SplatFileType.SPLAT, raycastable: false });
      // Such files have the axes of a camera: y down, z away from the viewer.
      splats.rotation.x = Math.PI;
      await splats.initialized;
      if (signal.aborted) return splats.dispose();
      splats.updateMatrix();
      const bounds = measureSplats(splats).applyMatrix4(splats.matrix);
      if (bounds.isEmpty()) throw new Error("The scene is empty");
      bounds.getCenter(this.extent.position);
      bounds.getSize(this.extent.scale);
      this.add(splats, this.extent);
      this.dispatchEvent({ type: "streamloaded" });
      this.dispatchEvent({ type: "rootloaded" });
    } catch (error) {
      if (!signal.aborted) this.dispatchEvent({ type: "streamfailed", error });
    }
  }

  /** In the coordinates of the parent; zeros until the scene has loaded. */
  getBounds(): StreamBounds {
    if (!this.extent.parent) return NO_BOUNDS;
    this.updateMatrix();
    this.extent.updateMatrix();
    const box = new Box3(new Vector3(-0.5, -0.5, -0.5), new Vector3(0.5, 0.5, 0.5));
    box.applyMatrix4(this.extent.matrix).applyMatrix4(this.matrix);
    return {
      min: box.min.toArray(),
      max: box.max.toArray(),
      size: box.getSize(new Vector3()).toArray(),
      center: box.getCenter(new Vector3()).toArray(),
    };
  }

  /** Brings the node and its invisible parts up to date after it, or what holds it, was moved. */
  _update(): void {
    this.updateWorldMatrix(true, true);
  }
}

function measureSplats(splats: SplatMesh): Box3 {
  const total = splats.splats?.getNumSplats() ?? 0;
  const step = Math.max(1, Math.ceil(total / MEASURED_SPLATS));
  const axes: [number[], number[], number[]] = [[], [], []];
  splats.forEachSplat((index, center) => {
    if (index % step === 0)
      for (const [axis, values] of axes.entries()) values.push(center.getComponent(axis));
  });
  const [x, y, z] = axes.map((values) => Float32Array.from(values).sort());
  const at = (fraction: number) =>
    new Vector3(
      ...[x, y, z].map((values = new Float32Array()) => values.at(fraction * (values.length - 1)) ?? 0),
    );
  return total > 0 ? new Box3(at(STRAY_FRACTION), at(1 - STRAY_FRACTION)) : new Box3();
}

/** Radians, for a drag as long as the canvas is high. */
const TURN_PER_HEIGHT = 2 * Math.PI;
/** In a smaller canvas, a pixel would turn the object too far. */
const LEAST_TURN_HEIGHT_PX = 600;
const PITCH_LIMIT = Math.PI / 2;
const UP = new Vector3(0, 1, 0);

/** Turns an object that is dragged: around its own vertical axis, and tilted towards the camera. */
export class ObjectRotateControl extends EventDispatcher<{ start: object; end: object }> {
  private dragged: { object: Object3D; pointerId: number; x: number; y: number } | null = null;
  private readonly ending = new AbortController();

  constructor(
    private readonly objects: Object3D[],
    private readonly camera: PerspectiveCamera,
    private readonly canvas: HTMLCanvasElement,
  ) {
    super();
    const { signal } = this.ending;
    canvas.style.cursor = "grab";
    canvas.addEventListener("pointerdown", (event) => this.press(event), { signal });
    canvas.addEventListener("pointermove", (event) => this.move(event), { signal });
    for (const end of ["pointerup", "pointercancel", "pointerleave"] as const) {
      canvas.addEventListener(end, () => this.release(), { signal });
    }
  }

  private press({ pointerId, isPrimary, button, clientX: x, clientY: y }: PointerEvent): void {
    // A second finger pinches, also when the first one missed the object.
    if (this.dragged) this.release();
    else if (isPrimary && button === 0) this.grasp(pointerId, x, y);
  }

  private grasp(pointerId: number, x: number, y: number): void {
    const { left, top, width, height } = this.canvas.getBoundingClientRect();
    const raycaster = new Raycaster();
    raycaster.setFromCamera(
      new Vector2((2 * (x - left)) / width - 1, 1 - (2 * (y - top)) / height),
      this.camera,
    );
    const object = this.objects.find((one) => raycaster.intersectObject(one, true).length > 0);
    if (!object) return;
    this.dragged = { object, pointerId, x, y };
    this.canvas.style.cursor = "grabbing";
    this.dispatchEvent({ type: "start" });
  }

  private move({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
    const { dragged } = this;
    if (dragged?.pointerId !== pointerId) return;
    const scale = TURN_PER_HEIGHT / Math.max(this.canvas.clientHeight, LEAST_TURN_HEIGHT_PX);
    turn(dragged.object, this.camera, (x - dragged.x) * scale, (y - dragged.y) * scale);
    Object.assign(dragged, { x, y });
  }

  private release(): void {
    if (!this.dragged) return;
    this.dragged = null;
    this.canvas.style.cursor = "grab";
    this.dispatchEvent({ type: "end" });
  }

  dispose(): void {
    this.ending.abort();
    this.canvas.style.cursor = "";
  }
}

function turn(object: Object3D, camera: PerspectiveCamera, yaw: number, pitch: number): void {
  const right = new Vector3().setFromMatrixColumn(camera.matrixWorld, 0);
  const up = UP.clone().applyQuaternion(object.quaternion);
  const tilt = Math.atan2(up.dot(right.clone().cross(UP)), up.dot(UP));
  const nextTilt = Math.max(-PITCH_LIMIT, Math.min(PITCH_LIMIT, tilt + pitch));
  object.quaternion
    .premultiply(new Quaternion().setFromAxisAngle(right, nextTilt - tilt))
    .multiply(new Quaternion().setFromAxisAngle(UP, yaw));
}
