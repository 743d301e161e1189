import type { StreamEntry } from "../../../realtime/events/streams";
import { LazyScene } from "../../../scene3d/LazyScene";
import { useMirisViewerKey } from "../../../scene3d/useMirisViewerKey";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StageSource, StageSourceInput } from "../stageSource";

const loadStage = async () => (await import("./SceneStage")).SceneStage;

/** A 3D scene, which this page loads from the scene service. */
export function useSceneSource(
  { meetingId, showOverlay }: Pick<StageSourceInput<never>, "meetingId" | "showOverlay">,
  stream: StreamEntry | undefined,
): StageSource {
  const roomId = stream?.roomId ?? null;
  const { viewerKey, assetId } = useMirisViewerKey(roomId, stream !== undefined);
  const shownAsset = assetId ?? stream?.mirisMetadata?.assetId;
  const isReady = stream !== undefined && viewerKey !== null && shownAsset !== undefined;
  return {
    view: isReady && (
      <LazyScene
        key={roomId}
        load={loadStage}
        props={{ stream, viewerKey, assetId: shownAsset, showOverlay }}
      />
    ),
    hasVideo: false,
    sourceKey: viewerKey,
    hasPicture: isReady,
    hasFailed: false,
    buffering: null,
    isPaused: false,
    watched: stream
      ? {
          key: `miris:${stream.roomId}`,
          roomId: stream.roomId,
          meetingId,
          streamId: `miris:${stream.roomId}`,
          wsUrl: undefined,
          hasFrames: false,
          analytics: {
            pipeline: "miris",
            sourceKind: "miris-asset",
            drm: false,
            assetId: stream.mirisMetadata?.assetId,
            isOwnStream: sharedStore.get(publisherRoomIdAtom) === stream.roomId,
          },
        }
      : null,
  };
}
