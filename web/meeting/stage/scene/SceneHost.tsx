import { useEffect } from "react";
import type { StreamEntry } from "../../../realtime/events/streams";
import { LazyScene } from "../../../scene3d/LazyScene";
import { useMirisViewerKey } from "../../../scene3d/useMirisViewerKey";

interface SceneHostProps {
  stream: StreamEntry;
  /** The room's controls are visible. */
  showOverlay: boolean;
  /** The scene's key has arrived. */
  onReady: (roomId: string) => void;
}

const loadStage = async () => (await import("./SceneStage")).SceneStage;

/** Fetches a scene's key while the 3D code loads. One for each presentation: another room needs another `key`. */
export function SceneHost({ stream, showOverlay, onReady }: SceneHostProps) {
  const { roomId, mirisMetadata } = stream;
  const { viewerKey, assetId } = useMirisViewerKey(roomId, true);
  useEffect(() => {
    if (viewerKey) onReady(roomId);
  }, [viewerKey, roomId, onReady]);
  return (
    <LazyScene
      load={loadStage}
      props={{ stream, viewerKey, assetId: assetId ?? mirisMetadata?.assetId, showOverlay }}
    />
  );
}
