import { type RefObject, useEffect, useReducer, useRef, useState } from "react";
import { mergeClassNames } from "../ui/mergeClassNames";
import { openSceneView, type SceneView, type SceneViewInput } from "./sceneView";

export type CaptureScene = () => string | null;

export interface MirisSceneViewerProps extends Omit<SceneViewInput, "onAssetFailed"> {
  viewerKey: string;
  /** The asset to stream. */
  uuid: string;
  className?: string;
  /** Holds the capture function while the viewer lives. */
  captureRef?: RefObject<CaptureScene | null>;
}

/**
 * One 3D scene, filling its parent. Built anew for another key or asset, and after the graphics driver failed. One that
 * can't be shown throws.
 */
export function MirisSceneViewer({
  viewerKey,
  uuid,
  className,
  captureRef,
  ...input
}: MirisSceneViewerProps) {
  const container = useRef<HTMLDivElement>(null);
  const view = useRef<SceneView>(null);
  const [failure, setFailure] = useState<unknown>();
  const latest = useRef<SceneViewInput>(input);
  latest.current = { ...input, onAssetFailed: setFailure };
  const { enableRotate, enableZoom, enableVr } = input;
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

  // biome-ignore lint/correctness/useExhaustiveDependencies: the view reads them from its latest input
  useEffect(() => view.current?.applyControls(), [enableRotate, enableZoom, enableVr]);

  if (failure) throw failure;

  return (
    <div
      ref={container}
      data-testid="miris-scene-viewer"
      className={mergeClassNames("relative isolate size-full overflow-hidden bg-black", className)}
    />
  );
}
