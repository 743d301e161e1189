import { useEffect, useMemo, useReducer, useRef } from "react";
import { combineEnds } from "../lib/combineEnds";
import { serverNow } from "../playback/sync/serverClock";
import { participantEvents } from "../realtime/events/participants";
import { sceneEvents } from "../realtime/events/scenes";
import type { MirisMetadata } from "../realtime/events/streams";
import { hear } from "../realtime/hear";
import { connectedSocket, getSocket, onEachConnection } from "../realtime/socket";
import { meetingPermissionsAtom, meetingRoleAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import { mirisOrientationRegistry } from "./orientationRegistry";
import { OrientationSync } from "./orientationSync";

const RATE_LIMITED = "rate_limited";
export const SYNC_FAILURE = { title: "Miris sync failed", group: "miris-orientation-error" };

interface OrientationSyncOptions {
  /** The presenter's own preview. Others need the right to present, or the admin's role. */
  allowControl?: boolean;
  /** Called for each refusal, after its toast. */
  onError?(message: string, context: string | undefined): void;
}

/** Keeps the scene on screen in step with the room. `roomId` names its presentation. */
export function useMirisOrientationSync(
  roomId: string | null,
  metadata: MirisMetadata | null | undefined,
  { allowControl = false, onError }: OrientationSyncOptions = {},
) {
  const isAdmin = useAtomValue(meetingRoleAtom) === "admin";
  const { canPresent } = useAtomValue(meetingPermissionsAtom);
  const canControl = allowControl || isAdmin || canPresent;
  const hostShared = metadata?.sharedOrientationControl === true;
  const [, followChanged] = useReducer((count: number) => count + 1, 0);
  const latestOnError = useRef(onError);
  latestOnError.current = onError;

  const sync = useMemo(
    () =>
      new OrientationSync(roomId, {
        registry: mirisOrientationRegistry,
        send: (update) => getSocket()?.emit("miris-orientation-update", update),
        now: serverNow,
        newId: () => crypto.randomUUID(),
      }),
    [roomId],
  );
  useEffect(() => () => sync.close(), [sync]);
  useEffect(() => sync.configure({ hostShared, canControl }), [sync, hostShared, canControl]);

  // Subscribed anew when the perspective is shared: the service answers with the room's latest one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!roomId) return;
    const subscribe = () => void connectedSocket()?.emit("miris-orientation-subscribe", { roomId });
    return combineEnds(
      onEachConnection(subscribe),
      hear(participantEvents, { "meeting-joined": subscribe }),
      hear(sceneEvents, {
        "miris-orientation-update": (update) => sync.receive(update),
        "miris-orientation-error": ({ error, context }) => {
          if (error === RATE_LIMITED) {
            sync.retryLater();
            return;
          }
          const message = error?.trim() || "Could not update Miris perspective";
          toast.error(SYNC_FAILURE.title, message, { group: SYNC_FAILURE.group });
          latestOnError.current?.(message, context);
        },
      }),
      () => connectedSocket()?.emit("miris-orientation-unsubscribe", { roomId }),
    );
  }, [roomId, sync, hostShared]);

  const isActive = hostShared && sync.followShared;
  const { orientation, orientationUpdatedAt, cameraDistance } = metadata ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the perspective counts, not the record's identity
  useEffect(() => {
    if (isActive && metadata) sync.takeMetadata(metadata);
  }, [sync, isActive, orientation, orientationUpdatedAt, cameraDistance]);

  /** For the scene viewer, which may come and go. */
  const viewerProps = {
    enableRotate: !isActive || canControl,
    enableZoom: !isActive || canControl,
    initialOrientation: sync.initialOrientation,
    initialCameraDistance: sync.initialCameraDistance,
    onCameraDistanceChange: sync.keepDistance,
    onModelOrientationLocalStart: sync.beginGesture,
    onModelOrientationLocalEnd: sync.endTurn,
    onModelOrientationEnd: sync.turned,
    onCameraZoomLocalStart: sync.beginGesture,
    onCameraZoomEnd: sync.zoomed,
  };
  return {
    ...viewerProps,
    viewerProps,
    get initialOrientation() {
      return sync.initialOrientation();
    },
    get initialCameraDistance() {
      return sync.initialCameraDistance();
    },
    get lastOrientation() {
      return sync.lastOrientation;
    },
    get lastCameraDistance() {
      return sync.lastCameraDistance;
    },
    hostShared,
    sharedEnabled: hostShared,
    followShared: sync.followShared,
    setFollowShared(follows: boolean) {
      sync.setFollowShared(follows);
      followChanged();
    },
    canControl,
    resetPerspective: sync.resetPerspective,
    zoomBy: sync.zoomBy,
  };
}
