import { PerspectiveCamera, type WebGLRenderer } from "three";
import type { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { renderPreviewThumbnail } from "../overlays/previewThumbnail";
import type { RenderBridge, StreamNode, ThreeScene } from "./sceneSdk";

const CAPTURE_QUALITY = 0.7;
/** Everybody sees at least what a window of this shape shows. */
const SHARED_ASPECT = 16 / 9;

interface DrawnScene {
  container: HTMLElement;
  renderer: WebGLRenderer;
  scene: ThreeScene;
  bridge: RenderBridge;
  camera: PerspectiveCamera;
  orbit: OrbitControls;
  stream: StreamNode;
  isFramed(): boolean;
  /** A frame shows the framed scene, for the first time. */
  onSceneDrawn(): void;
}

/** Draws the scene in the size of its container, and only when something in the view has changed. */
export class SceneDrawing {
  private readonly xrCamera = new PerspectiveCamera(60, 1, 0.05, 10_000);
  private readonly sizeObserver = new ResizeObserver(() => this.resize());
  /** The matrices that the last frame was drawn with. */
  private drawnView: number[] = [];
  private hasDrawnScene = false;

  constructor(private readonly drawn: DrawnScene) {
    this.resize();
    this.sizeObserver.observe(drawn.container);
    drawn.renderer.setAnimationLoop(() => this.drawFrame());
  }

  /** Returns a JPEG data URL of the last frame; null until one shows the framed scene. */
  readonly capture = (): string | null =>
    this.hasDrawnScene ? captureSceneCanvas(this.drawn.renderer.domElement) : null;

  dispose(): void {
    this.sizeObserver.disconnect();
    this.drawn.renderer.setAnimationLoop(null);
  }

  private resize(): void {
    const { container, renderer, camera } = this.drawn;
    this.drawnView = [];
    const width = container.clientWidth || 1;
    const height = container.clientHeight || 1;
    renderer.setSize(width, height, false);
    for (const one of [camera, this.xrCamera]) {
      one.aspect = width / height;
      // A narrower one, such as an upright phone, would cut the scene off at its sides.
      one.zoom = Math.min(1, one.aspect / SHARED_ASPECT);
      one.updateProjectionMatrix();
    }
  }

  private drawFrame(): void {
    const { renderer, camera, orbit, stream, bridge } = this.drawn;
    const isImmersive = renderer.xr.isPresenting;
    if (!isImmersive) orbit.update();
    stream._update();
    if (isImmersive) {
      this.drawnView = [];
      this.draw(this.xrCamera);
      return;
    }
    camera.updateMatrixWorld();
    const view = [camera.matrixWorld, camera.projectionMatrix, stream.matrixWorld].flatMap(
      ({ elements }) => elements,
    );
    if (!bridge.dirty && view.every((value, index) => value === this.drawnView[index])) return;
    this.drawnView = view;
    this.draw(camera);
  }

  private draw(camera: PerspectiveCamera): void {
    const { renderer, scene, bridge, isFramed, onSceneDrawn } = this.drawn;
    renderer.render(scene, camera);
    if (this.hasDrawnScene || !isFramed() || !bridge.hasSplats) return;
    this.hasDrawnScene = true;
    onSceneDrawn();
  }
}

export function captureSceneCanvas(canvas: HTMLCanvasElement): string | null {
  const { width, height } = canvas;
  if (width === 0 || height === 0) return null;
  try {
    const thumbnail = renderPreviewThumbnail(canvas, width, height);
    if (thumbnail) return thumbnail;
  } catch {
    // Fall back to the whole frame.
  }
  try {
    return canvas.toDataURL("image/jpeg", CAPTURE_QUALITY);
  } catch {
    return null;
  }
}
