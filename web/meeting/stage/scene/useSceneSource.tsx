import { useState } from "react";
import type { StreamEntry } from "../../../realtime/events/streams";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StageSource, StageSourceInput } from "../stageSource";
import { useOnDemand } from "../useOnDemand";
import type { WatchedPicture } from "../watchSession";

const loadHost = () => import("./SceneHost");

/** A 3D scene, which this page loads from the scene service. */
export function useSceneSource(
  { meetingId, showOverlay }: Pick<StageSourceInput<never>, "meetingId" | "showOverlay">,
  stream: StreamEntry | undefined,
): StageSource {
  const SceneHost = useOnDemand(loadHost, stream !== undefined)?.SceneHost;
  const roomId = stream?.roomId ?? null;
  const [readyRoomId, setReadyRoomId] = useState<string | null>(null);
  // Back on a scene that was shown before, it has to ask for its key again.
  if (readyRoomId !== null && readyRoomId !== roomId) setReadyRoomId(null);
  return {
    view: SceneHost && stream && (
      <SceneHost
        // Another scene has another key, also in the same room.
        key={`${roomId} ${stream.mirisMetadata?.assetId}`}
        stream={stream}
        showOverlay={showOverlay}
        onReady={setReadyRoomId}
      />
    ),
    hasVideo: false,
    sourceKey: roomId,
    hasPicture: roomId !== null && readyRoomId === roomId,
    hasFailed: false,
    buffering: null,
    isPaused: false,
    watched: stream ? sceneWatchedPicture(meetingId, stream) : null,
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
