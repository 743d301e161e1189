import { useEffect, useRef, useState } from "react";
import { removeRoomThumbnail } from "../../../overlays/previewThumbnail";
import type { StreamEntry } from "../../../realtime/events/streams";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StageSource, StageSourceInput } from "../stageSource";
import type { WatchedPicture } from "../watchSession";
import { SceneHost } from "./SceneHost";

/** A 3D scene, which this page loads from the scene service. */
export function useSceneSource({ meetingId, stream, showOverlay }: StageSourceInput<never>): StageSource {
  const { roomId } = stream;
  const assetId = stream.mirisMetadata?.assetId;
  const former = useRef({ roomId, assetId });
  useEffect(() => {
    const { current } = former;
    // The thumbnail still shows the room's former scene.
    if (current.roomId === roomId && current.assetId !== assetId) removeRoomThumbnail(roomId);
    former.current = { roomId, assetId };
  }, [roomId, assetId]);
  const [readyRoomId, setReadyRoomId] = useState<string | null>(null);
  // Back on a scene that was shown before, it has to ask for its key again.
  if (readyRoomId !== null && readyRoomId !== roomId) setReadyRoomId(null);
  return {
    view: (
      <SceneHost
        // Another scene has another key, also in the same room.
        key={`${roomId} ${assetId}`}
        stream={stream}
        showOverlay={showOverlay}
        onReady={setReadyRoomId}
      />
    ),
    hasVideo: false,
    sourceKey: roomId,
    hasPicture: readyRoomId === roomId,
    hasFailed: false,
    buffering: null,
    isPaused: false,
    watched: sceneWatchedPicture(meetingId, stream),
  };
}

function sceneWatchedPicture(meetingId: string, { roomId, mirisMetadata }: StreamEntry): WatchedPicture {
  const key = `miris:${roomId}`;
  return {
    key,
    roomId,
    meetingId,
    streamId: key,
    wsUrl: undefined,
    hasFrames: false,
    analytics: {
      pipeline: "miris",
      sourceKind: "miris-asset",
      drm: false,
      assetId: mirisMetadata?.assetId,
      isOwnStream: sharedStore.get(publisherRoomIdAtom) === roomId,
    },
  };
}
