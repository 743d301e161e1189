import { useEffect } from "react";
import type { DAMClient } from "../playback/sync/damClient";
import { activeRoomIdAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { useDAMConnection } from "./buffered/useDAMConnection";
import type { JanusViewerClient } from "./live/janusViewerClient";
import { leaveUnreachableRooms } from "./live/unreachableRooms";
import { useJanusConnection } from "./live/useJanusConnection";
import { offerFrameTimes } from "./offerFrameTimes";
import { activeStreamAtom } from "./streams/streamsState";
import { useFollowPin } from "./streams/useFollowPin";
import { useMirisWatch } from "./streams/useMirisWatch";
import { useStreams } from "./streams/useStreams";
import { useThumbnailInvalidation } from "./streams/useThumbnailInvalidation";

/** What the meeting shows, and the clients that receive it. */
export function useMeetingRoomConnections(meetingId: string, displayName: string | undefined) {
  const { watchStream, reportNoPublisher, ...list } = useStreams(meetingId);
  const { streams, watermarks } = list;
  const live = useJanusConnection({ watchStream, displayName, reportNoPublisher });
  const buffered = useDAMConnection({ meetingId, watchStream, displayName, removeStream: list.removeStream });
  useFollowPin(meetingId);
  useEffect(leaveUnreachableRooms, []);
  useMirisWatch(streams, watchStream, displayName);
  useThumbnailInvalidation();

  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const activeStream = useAtomValue(activeStreamAtom);
  const clients = new Map<string, JanusViewerClient | DAMClient>(live.clients);
  if (buffered.client) clients.set(buffered.client.roomId, buffered.client);
  const activeClient = (activeRoomId && clients.get(activeRoomId)) || null;
  const activeLiveClient = (activeRoomId && live.clients.get(activeRoomId)) || null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a client that was replaced has another version
  useEffect(() => {
    if (activeRoomId && activeLiveClient) return offerFrameTimes(activeRoomId, activeLiveClient);
  }, [activeRoomId, activeLiveClient, live.clientsVersion]);

  return {
    ...list,
    clients,
    activeClient,
    activeRoomId,
    activeStream,
    watermark: activeRoomId ? watermarks[activeRoomId] : undefined,
    error: live.error,
    cleanupAllClients() {
      live.cleanupAllClients();
      buffered.cleanupAllClients();
    },
    cleanupWebRTCClients: live.cleanupAllClients,
    /** For when the network is back. */
    connectAgain() {
      live.connectAgain();
      buffered.recoverActiveClient("online");
    },
  };
}

export type MeetingRoomConnections = ReturnType<typeof useMeetingRoomConnections>;
