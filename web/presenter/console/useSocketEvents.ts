import { useEffect } from "react";
import { clearPendingPublishRecord } from "../../analytics/mediaAnalytics";
import { combineEnds } from "../../lib/combineEnds";
import { playbackEvents } from "../../realtime/events/playback";
import { seatEvents } from "../../realtime/events/seat";
import { isDesktopApp, type StreamEntry, streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { usePublisherHeartbeat } from "../../realtime/publisherHeartbeat";
import { createRecentNotices } from "../../realtime/recentNotices";
import {
  connectedSocket,
  getSocket,
  onEachConnection,
  onNodeSettled,
  useWebSocket,
  type WebSocketState,
} from "../../realtime/socket";
import { heldRoomAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { isPresentingAtom } from "../../stores/presentation";
import { NOTICE_LAG_MS } from "../../stores/serviceDelays";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { listedPresentation, ownSeat } from "../../streaming/seat/ownSeat";
import { takeStreamBlocked } from "../../streaming/seat/refusedPresentation";
import { followPublishOutcome } from "../../streaming/store/followPublishOutcome";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { useUnseenNotice } from "./useUnseenNotice";

/** Handles the service's events for a presenter's console. */
function followConsoleEvents(): () => void {
  return combineEnds(
    followPublishOutcome(),
    hear(seatEvents, {
      "meeting-permissions-update": (update) => {
        const meetings = Array.isArray(update) ? update : update.meetingWithRoles;
        streamingStoreActions.setMeetingWithRoles(meetings);
      },
      "platform-update": streamingStoreActions.setConnectedPlatform,
    }),
    hear(streamEvents, { "stream-blocked": takeStreamBlocked }),
    followOwnPresentation(),
  );
}

/** What the account presents, from whichever page. A meeting's page reads that off its list. */
function followOwnPresentation(): () => void {
  const take = (entry: StreamEntry | undefined) => {
    // What has ended here can be listed for a moment.
    const own = entry && !ownSeat.isStopped(listedPresentation(entry)) ? entry : null;
    sharedStore.set(
      ownPresentationAtom,
      own && {
        roomId: own.roomId,
        assetId: own.damMetadata?.assetId,
        isDrm: own.drmEnabled === true,
        isForensic: own.forensicWatermarkEnabled === true,
      },
    );
  };
  const forget = (roomId: string | undefined) =>
    sharedStore.set(ownPresentationAtom, (own) => (own && own.roomId === roomId ? null : own));
  const isOwn = ({ userId }: StreamEntry) => userId === sharedStore.get(currentUserIdAtom);
  const recent = createRecentNotices();
  let nextRequest: ReturnType<typeof setTimeout> | undefined;
  const presentedRoomId = () => sharedStore.get(ownPresentationAtom)?.roomId;
  const requestList = () => void connectedSocket()?.emit("request-streams-sync", {});
  /** Nearly all notices have arrived by then. */
  const requestListSoon = () => {
    clearTimeout(nextRequest);
    nextRequest = setTimeout(requestList, NOTICE_LAG_MS);
  };
  const takeList = (listed: StreamEntry[]) => {
    const corrected = recent.correct(listed);
    if (corrected !== listed) requestListSoon();
    take(corrected.find(isOwn));
  };
  const takeStart = (entry: StreamEntry) => {
    if (recent.latest(entry.roomId) === "end") {
      requestListSoon();
      // The end was its own. From a browser or a phone, it is the next presentation in this room.
      if (isDesktopApp(entry)) return;
    }
    const former = presentedRoomId();
    if (former && former !== entry.roomId) recent.noteEnd(former);
    recent.noteStart(entry);
    take(entry);
  };
  const takeEnd = (roomId: string) => {
    // It can mean the presentation before this one, in the same room.
    const isInDoubt = recent.latest(roomId) === "start";
    if (isInDoubt) recent.doubtStart(roomId);
    else recent.noteEnd(roomId);
    if (!isInDoubt && presentedRoomId() !== roomId) return;
    forget(roomId);
    requestListSoon();
  };
  let heldRoomId = sharedStore.get(heldRoomAtom)?.roomId;
  return combineEnds(
    () => clearTimeout(nextRequest),
    onNodeSettled(requestList),
    sharedStore.sub(heldRoomAtom, () => {
      const before = heldRoomId;
      heldRoomId = sharedStore.get(heldRoomAtom)?.roomId;
      if (!before || before === heldRoomId) return;
      // Lists and notices can be older than this. Another device can have taken the room over.
      recent.noteEnd(before);
      forget(before);
      requestListSoon();
    }),
    hear(streamEvents, {
      "streams-sync": ({ type, streams }) => {
        if (type === "full") takeList(streams);
      },
      "stream-started": (entry) => {
        if (isOwn(entry)) takeStart(entry);
      },
      "stream-stopped": ({ roomId }) => takeEnd(roomId),
      "stream-superseded": ({ oldRoomId }) => takeEnd(oldRoomId),
    }),
    hear(playbackEvents, {
      "dam-source-changed": ({ roomId, assetId, damStats }) =>
        sharedStore.set(ownPresentationAtom, (own) =>
          own?.roomId === roomId ? { ...own, assetId: damStats?.assetId ?? assetId } : own,
        ),
    }),
  );
}

/** Mounted once by the console. */
export function useSocketEvents(): WebSocketState {
  const state = useWebSocket();
  const { isConnected } = state;
  usePublisherHeartbeat({ isStreaming: useAtomValue(isPresentingAtom) });
  useEffect(followConsoleEvents, []);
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
