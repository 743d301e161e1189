import { useCallback, useEffect, useReducer, useState } from "react";
import type { StreamEntry } from "../../../realtime/events/streams";
import { onRoomEvent } from "../../streams/roomEvents";
import type { StageProps } from "../Stage";
import type { StageSource } from "../stageSource";
import { useIsOutdated } from "../useIsOutdated";
import type { WatchedPicture } from "../watchSession";
import { SceneHost, type SceneStatus } from "./SceneHost";

/** A 3D scene, which this page loads from the scene service. */
export function useSceneSource({ stream, showOverlay, watermark }: StageProps<never>): StageSource {
  const { roomId } = stream;
  const mirisAssetId = stream.mirisMetadata?.assetId;
  // The next presentation can have the same room and scene, which its maker may have updated.
  const [presentation, countNext] = useReducer((count: number) => count + 1, 1);
  useEffect(() => {
    const mounted = new AbortController();
    onRoomEvent("janus-room-liveness", mounted.signal, ({ closedRoomId }) => {
      if (closedRoomId === roomId) countNext();
    });
    return () => mounted.abort();
  }, [roomId]);
  // Another scene has another key, also in the same room.
  const sceneKey = `${roomId} ${mirisAssetId} ${presentation}`;
  const [reported, setReported] = useState<{ sceneKey: string; status: SceneStatus } | null>(null);
  const report = useCallback((status: SceneStatus) => setReported({ sceneKey, status }), [sceneKey]);
  // Back on a scene that was shown before, it loads again.
  if (reported !== null && reported.sceneKey !== sceneKey) setReported(null);
  const status = reported?.sceneKey === sceneKey ? reported.status : "loading";
  const isPerhapsOver = useIsOutdated();
  return {
    view: (
      <SceneHost
        key={sceneKey}
        stream={stream}
        showOverlay={showOverlay}
        isOverlaid={isPerhapsOver || Boolean(watermark?.text.trim())}
        onStatusChange={report}
      />
    ),
    hasVideo: false,
    sourceKey: roomId,
    hasPicture: status === "shown",
    hasFailed: status === "failed",
    blockedBy: status === "unsupported" ? "other-device" : undefined,
    buffering: null,
    isPaused: false,
    isPerhapsOver,
    watched: sceneWatchedPicture(stream),
  };
}

function sceneWatchedPicture({ roomId, mirisMetadata }: StreamEntry): WatchedPicture {
  const key = `miris:${roomId}`;
  return {
    watchKey: key,
    streamId: key,
    hasFrames: false,
    analytics: {
      pipeline: "miris",
      sourceKind: "miris-asset",
      drm: false,
      assetId: mirisMetadata?.assetId,
    },
  };
}
