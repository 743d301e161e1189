import { Group, type Object3D, PerspectiveCamera, WebGLRenderer } from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { isDistance, mirisOrientationRegistry as registry } from "./orientationRegistry";
import { SceneDrawing } from "./sceneDrawing";
import { SceneUnsupportedError } from "./sceneFailure";
import { type GestureInput, SceneGestures } from "./sceneGestures";
import { type PlacementInput, ScenePlacement } from "./scenePlacement";
import { RenderBridge, StreamNode, ThreeScene } from "./sceneSdk";
import { SceneVr, type VrInput } from "./sceneVr";

const MAX_PIXEL_RATIO = 2;

/** Read when they are used, so that new ones never rebuild the scene. */
export interface SceneViewInput extends PlacementInput, GestureInput, VrInput {
  /** The scene is on screen, for the first time since it was built. */
  onAssetLoaded?(): void;
  /** The scene goes away. It may be built again. */
  onAssetUnloaded?(): void;
  /** There will be no scene. */
  onAssetFailed?(error: unknown): void;
  /** The last distance, when the scene goes away. */
  onCameraDistanceChange?(distance: number): void;
}

export interface SceneView {
  /** Call after `enableRotate`, `enableZoom` or `enableVr` has changed. */
  applyControls(): void;
  /** Returns a JPEG data URL of the last frame; null until one shows the framed scene. */
  capture(): string | null;
  /** A VR session is on, or begins. */
  hasVrSession(): boolean;
  dispose(): void;
}

interface SceneSource {
  viewerKey: string;
  uuid: string;
}

/** Shows a 3D scene in a canvas that fills the container. Turning and zooming go through the registry too. */
export function openSceneView(
  container: HTMLElement,
  { viewerKey, uuid }: SceneSource,
  input: () => SceneViewInput,
): SceneView {
  const scene = new ThreeScene({ viewerKey });
  const modelRoot = new Group();
  modelRoot.name = "modelRoot";
  const stream = new StreamNode({ uuid, viewerKey });
  scene.add(modelRoot);
  // First of all: the scene loads while the browser makes the drawing context.
  modelRoot.add(stream);
  const renderer = createRenderer(() => modelRoot.remove(stream));
  const canvas = renderer.domElement;
  container.append(canvas);
  const bridge = new RenderBridge(renderer);
  scene.add(bridge);

  const camera = new PerspectiveCamera(60, 1, 0.01, 10_000);
  camera.position.set(1, 1, 1);
  const orbit = new OrbitControls(camera, canvas);
  Object.assign(orbit, { enableDamping: true, enableRotate: false, enablePan: false });

  const isImmersive = () => renderer.xr.isPresenting;
  registry.registerCameraRig(camera, orbit, { shouldSkipApply: isImmersive });
  registry.registerModelRoot(modelRoot, {
    onAfterOrientationChange: () => isImmersive() && stream.updateWorldMatrix(true, true),
    shouldApplyImmediately: isImmersive,
  });

  const parts = { container, canvas, renderer, scene, bridge, camera, orbit, modelRoot, stream, isImmersive };
  const placement = new ScenePlacement(parts, input);
  stream.addEventListener("streamloaded", placement.place);
  stream.addEventListener("rootloaded", () => {
    placement.place();
    stream._update();
  });
  stream.addEventListener("streamfailed", ({ error }) => input().onAssetFailed?.(error));
  const gestures = new SceneGestures(parts, input);
  const drawing = new SceneDrawing({
    ...parts,
    isFramed: () => placement.isFramed,
    onSceneDrawn: () => input().onAssetLoaded?.(),
  });
  const onVrChange = () => {
    gestures.applySettings();
    if (!isImmersive() && !placement.isFramed) placement.place();
  };
  const vr = new SceneVr(parts, onVrChange, input);
  void vr.offer();

  return {
    applyControls() {
      gestures.applySettings();
      vr.applySettings();
    },
    capture: drawing.capture,
    hasVrSession: () => renderer.xr.getSession() !== null,
    dispose() {
      input().onAssetUnloaded?.();
      const distance = camera.position.distanceTo(orbit.target);
      // Before that, it is only where every camera begins.
      if (placement.isFramed && isDistance(distance)) input().onCameraDistanceChange?.(distance);
      registry.unregisterCameraRig(camera, orbit);
      registry.unregisterModelRoot(modelRoot);
      for (const part of [placement, drawing, vr, gestures]) part.dispose();
      modelRoot.remove(stream);
      stream.traverse(disposeQuietly);
      scene.dispose();
      renderer.dispose();
      // Browsers allow only a few contexts, and free a lost one at once.
      renderer.forceContextLoss();
      canvas.remove();
    },
  };
}

function createRenderer(onFailure: () => void): WebGLRenderer {
  try {
    // The buffer is preserved, so that a capture reads the last frame.
    const renderer = new WebGLRenderer({ antialias: true, alpha: false, preserveDrawingBuffer: true });
    renderer.setPixelRatio(Math.min(window.devicePixelRatio, MAX_PIXEL_RATIO));
    Object.assign(renderer.domElement.style, {
      width: "100%",
      height: "100%",
      display: "block",
      touchAction: "none",
    });
    return renderer;
  } catch (cause) {
    onFailure();
    throw new SceneUnsupportedError(cause);
  }
}

function disposeQuietly(object: Object3D & { dispose?(): void }): void {
  try {
    object.dispose?.();
  } catch {
    // A failure must not keep the rest of the scene from being disposed of.
  }
}
