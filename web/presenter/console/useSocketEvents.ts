import { useEffect } from "react";
import { clearPendingPublishRecord } from "../../analytics/livePublishes";
import { seatEvents } from "../../realtime/events/seat";
import { streamEvents } from "../../realtime/events/streams";
import { type EventSource, onEvents } from "../../realtime/onEvents";
import {
  getSocket,
  onEachConnection,
  useServiceConnection,
  useWebSocket,
  type WebSocketState,
} from "../../realtime/socket";
import { isPresentingAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { followPublishOutcome } from "../../streaming/store/followPublishOutcome";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { showStreamBlocked } from "../../streaming/store/streamNotices";
import { useUnseenNotice } from "./useUnseenNotice";

/** Handles the service's events for a presenter's console. */
function followConsoleEvents(socket: EventSource): () => void {
  const ends = [
    followPublishOutcome(socket),
    onEvents(socket, seatEvents.toPage, {
      "meeting-permissions-update": (update) => {
        if (!sharedStore.get(isPresentingAtom)) return;
        const meetings = Array.isArray(update) ? update : update.meetingWithRoles;
        streamingStoreActions.setMeetingWithRoles(meetings ?? null);
      },
      "platform-update": streamingStoreActions.setConnectedPlatform,
    }),
    onEvents(socket, streamEvents.toPage, { "stream-blocked": showStreamBlocked }),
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
  useUnseenNotice(isConnected);
  useEffect(() => () => clearPendingPublishRecord(), []);
  return state;
}

/** Each connection begins without a workspace. */
export function useDesktopWorkspaceAnnounce(): void {
  const workspaceSlug = useAtomValue(currentWorkspaceSlugAtom);
  useEffect(() => {
    if (!workspaceSlug) return;
    return onEachConnection(() => void getSocket()?.emit("set-desktop-workspace", { workspaceSlug }));
  }, [workspaceSlug]);
}
