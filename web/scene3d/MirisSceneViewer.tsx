import { type RefObject, useEffect, useReducer, useRef } from "react";
import { mergeClassNames } from "../ui/mergeClassNames";
import { openSceneView, type SceneView, type SceneViewInput } from "./sceneView";

export type CaptureScene = () => string | null;

export interface MirisSceneViewerProps extends SceneViewInput {
  viewerKey: string;
  /** The asset to stream. */
  uuid: string;
  className?: string;
  /** Holds the capture function while the viewer lives. */
  captureRef?: RefObject<CaptureScene | null>;
}

/** One 3D scene, filling its parent. Built anew for another key or asset, and after the graphics driver failed. */
export function MirisSceneViewer({
  viewerKey,
  uuid,
  className,
  captureRef,
  ...input
}: MirisSceneViewerProps) {
  const container = useRef<HTMLDivElement>(null);
  const view = useRef<SceneView>(null);
  const latest = useRef(input);
  latest.current = input;
  const { enableRotate, enableZoom } = input;
  const [restorations, contextRestored] = useReducer((count: number) => count + 1, 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a restored drawing context has lost the scene
  useEffect(() => {
    const element = container.current;
    if (!element) return;
    const opened = openSceneView(element, { viewerKey, uuid }, () => latest.current);
    // The event doesn't bubble up from the canvas, but can be captured.
    const onRestored = () => {
      // A session may begin with that: the context moves to the headset's graphics processor.
      if (!opened.hasVrSession()) contextRestored();
    };
    element.addEventListener("webglcontextrestored", onRestored, true);
    view.current = opened;
    if (captureRef) captureRef.current = opened.capture;
    return () => {
      element.removeEventListener("webglcontextrestored", onRestored, true);
      if (captureRef) captureRef.current = null;
      view.current = null;
      opened.dispose();
    };
  }, [viewerKey, uuid, captureRef, restorations]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the view reads both from its latest input
  useEffect(() => view.current?.applyControls(), [enableRotate, enableZoom]);

  return (
    <div
      ref={container}
      data-testid="miris-scene-viewer"
      className={mergeClassNames("relative isolate size-full overflow-hidden bg-black", className)}
    />
  );
}
