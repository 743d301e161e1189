import { type RefObject, useEffect, useRef } from "react";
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

/** One 3D scene, filling its parent. Built anew for another key or asset only. */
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

  useEffect(() => {
    if (!container.current) return;
    const opened = openSceneView(container.current, { viewerKey, uuid }, () => latest.current);
    view.current = opened;
    if (captureRef) captureRef.current = opened.capture;
    return () => {
      if (captureRef) captureRef.current = null;
      view.current = null;
      opened.dispose();
    };
  }, [viewerKey, uuid, captureRef]);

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
