import type { Object3D, PerspectiveCamera, Vector3, WebGLRenderer } from "three";
import { VRButton } from "three/addons/webxr/VRButton.js";
import { computeVrPlacement, measureSceneBounds } from "./sceneGeometry";
import type { StreamNode, ThreeScene } from "./sceneSdk";

/** For sessions that report none. */
const XR_DEFAULT_FRAME_RATE = 43;

export interface VrInput {
  /** False while something lies over the scene that a headset wouldn't show. */
  enableVr?: boolean;
}

interface VrParts {
  container: HTMLElement;
  renderer: WebGLRenderer;
  scene: ThreeScene;
  camera: PerspectiveCamera;
  modelRoot: Object3D;
  stream: StreamNode;
}

/** Offers VR where the device supports it. During a session the model stands before the viewer's eyes. */
export class SceneVr {
  private positionBeforeVr: Vector3 | null = null;
  private button: HTMLElement | null = null;
  private isSupported = false;
  private isDisposed = false;

  constructor(
    private readonly parts: VrParts,
    /** A session has begun or ended. */
    private readonly onChange: () => void,
    private readonly input: () => VrInput = () => ({}),
  ) {}

  async offer(): Promise<void> {
    const { scene, renderer } = this.parts;
    await scene.ready;
    const isSupported = await navigator.xr?.isSessionSupported("immersive-vr").catch(() => false);
    if (!isSupported || this.isDisposed) return;
    this.isSupported = true;
    renderer.xr.enabled = true;
    // Heights count from the floor.
    renderer.xr.setReferenceSpaceType("local-floor");
    renderer.xr.addEventListener("sessionstart", this.enter);
    renderer.xr.addEventListener("sessionend", this.leave);
    this.applySettings();
  }

  /** Call after `enableVr` has changed. */
  readonly applySettings = (): void => {
    const { enableVr = true } = this.input();
    if (!this.isSupported || !enableVr) this.withdraw();
    else if (!this.button) {
      this.button = VRButton.createButton(this.parts.renderer);
      // Clear of the room's controls, which would take its clicks.
      this.button.style.bottom = "84px";
      this.parts.container.append(this.button);
    }
  };

  dispose(): void {
    const { xr } = this.parts.renderer;
    this.isDisposed = true;
    xr.removeEventListener("sessionstart", this.enter);
    xr.removeEventListener("sessionend", this.leave);
    this.withdraw();
  }

  private withdraw(): void {
    // A headset would go on showing the last frame.
    void this.parts.renderer.xr.getSession()?.end();
    this.button?.remove();
    this.button = null;
  }

  private readonly enter = (): void => {
    const { renderer, scene, camera, modelRoot, stream } = this.parts;
    const session = renderer.xr.getSession() ?? undefined;
    scene.miris._setXRModeActive(true, session?.frameRate ?? XR_DEFAULT_FRAME_RATE, session);
    this.onChange();
    const box = measureSceneBounds(modelRoot, stream.getBounds());
    const { offset, ...placement } = computeVrPlacement(camera, modelRoot, box);
    this.positionBeforeVr = modelRoot.position.clone();
    this.moveModel(this.positionBeforeVr.clone().add(offset));
    console.info("[miris] VR placement", { ...placement, offset, position: modelRoot.position });
  };

  private readonly leave = (): void => {
    this.parts.scene.miris._setXRModeActive(false);
    if (this.positionBeforeVr) this.moveModel(this.positionBeforeVr);
    this.positionBeforeVr = null;
    this.onChange();
  };

  private moveModel(position: Vector3): void {
    const { modelRoot, stream } = this.parts;
    modelRoot.position.copy(position);
    modelRoot.updateWorldMatrix(true, true);
    stream._update();
  }
}
