import { useEffect } from "react";
import type { StreamEntry } from "../../../realtime/events/streams";
import { LazyMirisViewer } from "../../../scene3d/LazyMirisViewer";
import { MirisPreviewLoadError } from "../../../scene3d/MirisLazyLoadBoundary";
import { SceneUnsupportedError } from "../../../scene3d/sceneFailure";
import { useMirisViewerKey } from "../../../scene3d/useMirisViewerKey";

export type SceneStatus = "loading" | "shown" | "failed" | "unsupported";

interface SceneHostProps {
  stream: StreamEntry;
  /** The room's controls are visible. */
  showOverlay: boolean;
  /** A text or a cover lies over the scene. */
  isOverlaid: boolean;
  onStatusChange: (status: SceneStatus) => void;
}

const loadStage = async () => (await import("./SceneStage")).SceneStage;

/** Fetches a scene's key while the 3D code loads. One for each presentation: another room needs another `key`. */
export function SceneHost({ stream, showOverlay, isOverlaid, onStatusChange }: SceneHostProps) {
  const { viewerKey, assetId, error, askAgain } = useMirisViewerKey(stream.roomId);
  const isRefused = error !== null;
  useEffect(() => {
    if (!isRefused) return;
    onStatusChange("failed");
    return () => onStatusChange("loading");
  }, [isRefused, onStatusChange]);
  if (isRefused) return <MirisPreviewLoadError onRetry={askAgain} />;
  return (
    <LazyMirisViewer
      load={loadStage}
      props={{
        stream,
        viewerKey,
        assetId: assetId ?? stream.mirisMetadata?.assetId,
        showOverlay,
        isOverlaid,
        onStatusChange,
      }}
      onFailure={(error) => onStatusChange(error === null ? "loading" : statusOf(error))}
    />
  );
}

const statusOf = (error: unknown): SceneStatus =>
  error instanceof SceneUnsupportedError ? "unsupported" : "failed";
