import { Group, type Object3D, PerspectiveCamera, Vector3, WebGLRenderer } from "three";
import { OrbitControls } from "three/addons/controls/OrbitControls.js";
import { VRButton } from "three/addons/webxr/VRButton.js";
import { renderPreviewThumbnail } from "../overlays/previewThumbnail";
import type { ModelOrientation } from "../realtime/events/scenes";
import { isDistance, mirisOrientationRegistry as registry } from "./orientationRegistry";
import { computeVrPlacement, fitCameraToBounds, measureSceneBounds } from "./sceneGeometry";
import { ObjectRotateControl, RenderBridge, StreamNode, ThreeScene } from "./sceneSdk";

const FRAMING_RETRY_MS = 250;
const FRAMING_RETRY_WINDOW_MS = 30_000;
/** For sessions that report none. */
const XR_DEFAULT_FRAME_RATE = 43;
const MAX_PIXEL_RATIO = 2;
const CAPTURE_QUALITY = 0.7;

/** Read when they are used, so that new ones never rebuild the scene. */
export interface SceneViewInput {
  /** The scene is framed, for the first time since it was built. */
  onAssetLoaded?(): void;
  onModelOrientationLocalStart?(): void;
  /** After the last `onModelOrientationEnd` of the drag. */
  onModelOrientationLocalEnd?(): void;
  onModelOrientationEnd?(orientation: ModelOrientation): void;
  onCameraZoomLocalStart?(): void;
  onCameraZoomEnd?(distance: number): void;
  /** The last distance, when the scene goes away. */
  onCameraDistanceChange?(distance: number): void;
  /** Asked once the scene is there. */
  initialOrientation?(): ModelOrientation | null;
  initialCameraDistance?(): number | null;
  enableRotate?: boolean;
  enableZoom?: boolean;
}

export interface SceneView {
  /** Call after `enableRotate` or `enableZoom` has changed. */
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
  const ending = new AbortController();
  const scene = new ThreeScene({ viewerKey });
  const modelRoot = new Group();
  modelRoot.name = "modelRoot";
  const stream = new StreamNode({ uuid, viewerKey });
  scene.add(modelRoot);
  // First of all: the scene loads while the browser makes the drawing context.
  modelRoot.add(stream);
  const renderer = createRenderer(() => modelRoot.remove(stream));
  const canvas = renderer.domElement;
  renderer.setPixelRatio(Math.min(window.devicePixelRatio, MAX_PIXEL_RATIO));
  Object.assign(canvas.style, { width: "100%", height: "100%", display: "block", touchAction: "none" });
  container.append(canvas);
  const isImmersive = () => renderer.xr.isPresenting;

  const camera = new PerspectiveCamera(60, 1, 0.01, 10_000);
  camera.position.set(1, 1, 1);
  const xrCamera = new PerspectiveCamera(60, 1, 0.05, 10_000);
  const orbit = new OrbitControls(camera, canvas);
  Object.assign(orbit, { enableDamping: true, enableRotate: false, enablePan: false });
  registry.registerCameraRig(camera, orbit, { shouldSkipApply: isImmersive });

  const bridge = new RenderBridge(renderer);
  scene.add(bridge);
  registry.registerModelRoot(modelRoot, {
    onAfterOrientationChange: () => isImmersive() && stream.updateWorldMatrix(true, true),
    shouldApplyImmediately: isImmersive,
  });

  // ---- gestures

  let isZooming = false;
  orbit.addEventListener("start", () => {
    isZooming = true;
    input().onCameraZoomLocalStart?.();
  });
  orbit.addEventListener("end", () => {
    // The controls report the end of every press, also of one that turned the model.
    if (!isZooming) return;
    isZooming = false;
    const distance = registry.currentCameraDistance();
    if (distance !== null) input().onCameraZoomEnd?.(distance);
  });

  let rotation: ObjectRotateControl | null = null;
  const applyControls = () => {
    const { enableRotate = true, enableZoom = true } = input();
    orbit.enableZoom = enableZoom;
    if (!enableRotate || isImmersive()) {
      rotation?.dispose();
      rotation = null;
      return;
    }
    if (rotation) return;
    rotation = new ObjectRotateControl([modelRoot], camera, canvas);
    rotation.addEventListener("start", () => input().onModelOrientationLocalStart?.());
    rotation.addEventListener("end", () => {
      const orientation = registry.readModelOrientation();
      if (orientation) input().onModelOrientationEnd?.(orientation);
      input().onModelOrientationLocalEnd?.();
    });
  };

  // ---- centring and framing

  let isCentred = false;
  let isFramed = false;
  let isTurned = false;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let retryingSince: number | undefined;

  /** Of the model as it stands when it isn't turned, so that everybody frames it alike. */
  const measureUnturned = () => {
    const turned = modelRoot.quaternion.clone();
    modelRoot.quaternion.identity();
    const box = measureSceneBounds(modelRoot, stream.getBounds());
    modelRoot.quaternion.copy(turned);
    return box;
  };
  const turnInitially = () => {
    const orientation = isTurned ? null : input().initialOrientation?.();
    if (!orientation) return;
    isTurned = true;
    registry.setModelOrientation(orientation.x, orientation.y, orientation.z);
  };
  /** Puts the content's centre at the root's origin, around which the model then turns. */
  const centre = () => {
    if (isCentred) return;
    const box = measureUnturned();
    if (box.isEmpty()) return;
    stream.position.sub(box.getCenter(new Vector3()).sub(modelRoot.position));
    isCentred = true;
    modelRoot.updateWorldMatrix(true, true);
    turnInitially();
  };
  const frame = () => {
    if (isFramed) return turnInitially();
    const box = measureUnturned();
    if (isImmersive() || !fitCameraToBounds(camera, orbit, box)) return retry();
    registry.setFramedDefaultDistance(camera.position.distanceTo(orbit.target));
    const distance = input().initialCameraDistance?.();
    if (isDistance(distance)) registry.setCameraDistance(camera, orbit, distance);
    isFramed = true;
    turnInitially();
    input().onAssetLoaded?.();
  };
  const place = () => {
    clearTimeout(retryTimer);
    retryTimer = undefined;
    if (ending.signal.aborted) return;
    centre();
    frame();
  };
  function retry(): void {
    retryingSince ??= performance.now();
    if (performance.now() - retryingSince > FRAMING_RETRY_WINDOW_MS) return;
    retryTimer ??= setTimeout(place, FRAMING_RETRY_MS);
  }
  stream.addEventListener("streamloaded", place);
  stream.addEventListener("rootloaded", () => {
    place();
    stream._update();
  });

  // ---- immersive view

  let positionBeforeVr: Vector3 | null = null;
  const moveModel = (position: Vector3) => {
    modelRoot.position.copy(position);
    modelRoot.updateWorldMatrix(true, true);
    stream._update();
  };
  const enterVr = () => {
    const session = renderer.xr.getSession() ?? undefined;
    scene.miris._setXRModeActive(true, session?.frameRate ?? XR_DEFAULT_FRAME_RATE, session);
    orbit.enabled = false;
    applyControls();
    const box = measureSceneBounds(modelRoot, stream.getBounds());
    const { offset, ...placement } = computeVrPlacement(camera, modelRoot, box);
    positionBeforeVr = modelRoot.position.clone();
    moveModel(positionBeforeVr.clone().add(offset));
    console.info("[miris] VR placement", { ...placement, offset, position: modelRoot.position });
  };
  const leaveVr = () => {
    scene.miris._setXRModeActive(false);
    if (positionBeforeVr) moveModel(positionBeforeVr);
    positionBeforeVr = null;
    orbit.enabled = true;
    applyControls();
    if (!isFramed) place();
  };
  let vrButton: HTMLElement | null = null;
  const offerVr = async () => {
    await scene.ready;
    const isSupported = await navigator.xr?.isSessionSupported("immersive-vr").catch(() => false);
    if (!isSupported || ending.signal.aborted) return;
    renderer.xr.enabled = true;
    renderer.xr.setReferenceSpaceType("local");
    renderer.xr.addEventListener("sessionstart", enterVr);
    renderer.xr.addEventListener("sessionend", leaveVr);
    vrButton = VRButton.createButton(renderer);
    // Clear of the room's controls, which would take its clicks.
    vrButton.style.bottom = "84px";
    container.append(vrButton);
  };

  // ---- drawing

  /** The view of the last frame. A scene that stands still isn't drawn again. */
  let drawnView: number[] = [];
  let isSceneDrawn = false;
  const draw = (by: PerspectiveCamera) => {
    renderer.render(scene, by);
    isSceneDrawn ||= isFramed && bridge.hasSplats;
  };
  const resize = () => {
    drawnView = [];
    const width = container.clientWidth || 1;
    const height = container.clientHeight || 1;
    renderer.setSize(width, height, false);
    for (const one of [camera, xrCamera]) {
      one.aspect = width / height;
      one.updateProjectionMatrix();
    }
  };
  const sizeObserver = new ResizeObserver(resize);
  resize();
  sizeObserver.observe(container);
  renderer.setAnimationLoop(() => {
    if (!isImmersive()) orbit.update();
    stream._update();
    if (isImmersive()) {
      drawnView = [];
      draw(xrCamera);
      return;
    }
    camera.updateMatrixWorld();
    const view = [camera.matrixWorld, camera.projectionMatrix, stream.matrixWorld].flatMap(
      ({ elements }) => elements,
    );
    if (!bridge.dirty && view.every((value, index) => value === drawnView[index])) return;
    drawnView = view;
    draw(camera);
  });
  applyControls();
  void offerVr();

  return {
    applyControls,
    capture: () => (isSceneDrawn ? captureSceneCanvas(canvas) : null),
    hasVrSession: () => renderer.xr.getSession() !== null,
    dispose() {
      ending.abort();
      const distance = camera.position.distanceTo(orbit.target);
      if (isDistance(distance)) input().onCameraDistanceChange?.(distance);
      clearTimeout(retryTimer);
      registry.unregisterCameraRig(camera, orbit);
      registry.unregisterModelRoot(modelRoot);
      sizeObserver.disconnect();
      renderer.setAnimationLoop(null);
      renderer.xr.removeEventListener("sessionstart", enterVr);
      renderer.xr.removeEventListener("sessionend", leaveVr);
      // A headset would go on showing the last frame.
      void renderer.xr.getSession()?.end();
      rotation?.dispose();
      orbit.dispose();
      modelRoot.remove(stream);
      stream.traverse(disposeQuietly);
      scene.clear();
      renderer.dispose();
      // Browsers allow only some contexts, and free a lost one at once.
      renderer.forceContextLoss();
      vrButton?.remove();
      canvas.remove();
    },
  };
}

function createRenderer(onFailure: () => void): WebGLRenderer {
  try {
    // The buffer is preserved, so that a capture reads the last frame.
    return new WebGLRenderer({ antialias: true, alpha: false, preserveDrawingBuffer: true });
  } catch (error) {
    onFailure();
    throw error;
  }
}

function disposeQuietly(object: Object3D & { dispose?(): void }): void {
  try {
    object.dispose?.();
  } catch {
    // The scene goes away whatever it says.
  }
}

export function captureSceneCanvas(canvas: HTMLCanvasElement): string | null {
  const { width, height } = canvas;
  if (width === 0 || height === 0) return null;
  try {
    const thumbnail = renderPreviewThumbnail(canvas, width, height);
    if (thumbnail) return thumbnail;
  } catch {
    // The whole frame does as well.
  }
  try {
    return canvas.toDataURL("image/jpeg", CAPTURE_QUALITY);
  } catch {
    return null;
  }
}
