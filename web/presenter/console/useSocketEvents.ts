import { useEffect } from "react";
import {
  clearPendingPublishRecord,
  type EndOptions,
  endCauseProps,
  endLivePublishes,
} from "../../analytics/livePublishes";
import { desktopBridge } from "../../platform/desktopBridge";
import { seatEvents } from "../../realtime/events/seat";
import { streamEvents } from "../../realtime/events/streams";
import { type EventSource, onEvents } from "../../realtime/onEvents";
import { useServiceConnection, useWebSocket, type WebSocketState } from "../../realtime/socket";
import { isOwnRoom, publisherRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { followPublishOutcome } from "../../streaming/store/followPublishOutcome";
import { serverUrlRecord } from "../../streaming/store/publisherRecords";
import {
  isModeSwitchInProgress,
  isOwnReleaseEcho,
  isUserStopInProgress,
  markSelfSeatRelease,
} from "../../streaming/store/streamingGuards";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import {
  showPermissionUpdate,
  showStreamBlocked,
  showStreamSuperseded,
} from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";

/** The service has ended this presentation: nothing more may be sent, and nothing stays chosen. */
function endWithoutSeat(roomId: string, options: EndOptions): void {
  endLivePublishes({ roomId, ...options });
  streamingStoreActions.setPublisherRoomId(null);
  streamingStoreActions.setSelectedSource(null);
  serverUrlRecord.write(null);
  // Also calls off a start that has its seat but has not reached the engine yet.
  Promise.all([streaming.stopStreaming(), desktopBridge()?.streaming.clearSource()]).catch((error) =>
    console.warn("[Desktop.useSocketEvents] stopJanusPublishing failed:", error),
  );
}

/** The same person presents elsewhere now. */
function endSuperseded(roomId: string, reason?: string | null): void {
  endWithoutSeat(roomId, { endReason: "superseded" });
  showStreamSuperseded(reason);
}

/** Handles the service's events for a presenter's console. */
function followConsoleEvents(socket: EventSource): () => void {
  /** The presentation during which the connection was lost, until the next list. */
  let unheard: string | null = null;
  const noteRoom = () => {
    unheard = sharedStore.get(publisherRoomIdAtom);
  };
  socket.on("disconnect", noteRoom);
  const ends = [
    () => socket.off("disconnect", noteRoom),
    followPublishOutcome(socket),
    onEvents(socket, seatEvents.toPage, {
      "meeting-permissions-update": (update) => {
        if (!sharedStore.get(isPresentingAtom)) return;
        const meetings = Array.isArray(update) ? update : update.meetingWithRoles;
        streamingStoreActions.setMeetingWithRoles(meetings ?? null);
      },
      "platform-update": streamingStoreActions.setConnectedPlatform,
    }),
    onEvents(socket, streamEvents.toPage, {
      "stream-superseded": ({ oldRoomId, reason }) => {
        if (!isOwnRoom(oldRoomId)) return;
        if (isUserStopInProgress() || isModeSwitchInProgress()) {
          console.info("[useSocketEvents] Suppressing stream-superseded during user-initiated stop/switch");
          markSelfSeatRelease();
          return;
        }
        endSuperseded(oldRoomId, reason);
      },
      // A computer that slept has missed the event, and nothing else tells it.
      "streams-sync": ({ type, streams }) => {
        if (type !== "full") return;
        const roomId = unheard;
        unheard = null;
        const own = streams.find(({ userId }) => userId === sharedStore.get(currentUserIdAtom));
        const isHeld = roomId !== null && roomId === sharedStore.get(publisherRoomIdAtom);
        // A list from before this presentation still has the one that it replaced.
        const isElsewhere = own && own.roomId !== roomId && !isOwnReleaseEcho(own.roomId);
        if (isHeld && isElsewhere) endSuperseded(roomId);
      },
      "stream-blocked": showStreamBlocked,
      "stream-stopped": ({ roomId, reason, cause }) => {
        if (reason !== "seat-released" || !isOwnRoom(roomId) || isOwnReleaseEcho(roomId, cause)) return;
        endWithoutSeat(roomId, { endReason: "seat-released", extra: endCauseProps({ cause }) });
        if (cause === "present-revoked") {
          showPermissionUpdate("Present permission revoked");
        }
      },
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}

/** Mounted once by the console. */
export function useSocketEvents(): WebSocketState {
  useServiceConnection();
  const state = useWebSocket();
  const { socket, isConnected } = state;
  useEffect(() => (socket ? followConsoleEvents(socket) : undefined), [socket]);
  useEffect(() => {
    if (!isConnected) streamingStoreActions.clearConnectedPlatforms();
  }, [isConnected]);
  useEffect(() => () => clearPendingPublishRecord(), []);
  return state;
}

/** The workspace last announced on each connection; a new connection has none. */
const announced = new WeakMap<object, string>();

export function useDesktopWorkspaceAnnounce(): void {
  const { socket, isConnected } = useWebSocket();
  const workspaceSlug = useAtomValue(currentWorkspaceSlugAtom);
  useEffect(() => {
    if (!socket) return;
    if (!isConnected) announced.delete(socket);
    else if (workspaceSlug && announced.get(socket) !== workspaceSlug) {
      announced.set(socket, workspaceSlug);
      socket.emit("set-desktop-workspace", { workspaceSlug });
    }
  }, [socket, isConnected, workspaceSlug]);
}
