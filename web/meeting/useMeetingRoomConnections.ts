import { useEffect, useMemo } from "react";
import { activeRoomIdAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { useJanusConnection } from "./live/useJanusConnection";
import type { MeetingVisit } from "./meetingVisit";
import { offerFrameTimes } from "./offerFrameTimes";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import type { RoomClient } from "./stage/stageSource";
import { activeStreamAtom } from "./streams/streamsState";
import { useMirisWatch } from "./streams/useMirisWatch";
import { useStreams } from "./streams/useStreams";
import { useThumbnailInvalidation } from "./streams/useThumbnailInvalidation";
import { useStillWatermarks } from "./strip/useStillWatermarks";
import { useDAMConnection } from "./useDAMConnection";

/** What the meeting shows, and the clients that receive it. */
export function useMeetingRoomConnections(visit: MeetingVisit) {
  const { userName: displayName } = useMeetingIdentity();
  const { streams, videoRooms, watermarks, isLoading, watchStream } = useStreams(visit.streams);
  useMirisWatch(streams, watchStream, displayName);
  useStillWatermarks(watchStream, displayName);
  useThumbnailInvalidation();

  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const activeStream = useAtomValue(activeStreamAtom);
  const live = useJanusConnection(visit.live);
  const buffered = useDAMConnection(visit);
  /** By room; a buffered client takes the place of a live one. */
  const clients = useMemo(
    () => new Map<string, RoomClient>([...live.clients, ...buffered.clients]),
    [live.clients, buffered.clients],
  );
  const activeClient = (activeRoomId && clients.get(activeRoomId)) || null;
  const activeLiveClient = activeRoomId ? live.clients.get(activeRoomId) : undefined;
  useEffect(() => {
    if (activeRoomId && activeLiveClient) return offerFrameTimes(activeRoomId, activeLiveClient);
  }, [activeRoomId, activeLiveClient]);

  return {
    clients,
    streams,
    videoRooms,
    watermarks,
    isLoading,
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
    recoverBufferedClients: () => buffered.recoverActiveClient("online"),
    /** For when the network is back. */
    tryLiveStreamAgain: visit.live.tryAgain,
  };
}

export type MeetingRoomConnections = ReturnType<typeof useMeetingRoomConnections>;
