import { useEffect, useMemo } from "react";
import { activeRoomIdAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { bufferedClientAtom } from "./buffered/bufferedClient";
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

/** What the meeting shows, and the clients that receive it. */
export function useMeetingRoomConnections(visit: MeetingVisit) {
  const { live, buffered } = visit;
  const { userName: displayName } = useMeetingIdentity();
  const { streams, videoRooms, watermarks, isLoading, watchStream } = useStreams(visit.streams);
  useMirisWatch(streams, watchStream, displayName);
  useStillWatermarks(watchStream, displayName);
  useThumbnailInvalidation();

  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const activeStream = useAtomValue(activeStreamAtom);
  const { clients: liveClients, error, cleanupAllClients: cleanupWebRTCClients } = useJanusConnection(live);
  const bufferedClient = useAtomValue(bufferedClientAtom);
  /** By room; a buffered client takes the place of a live one. */
  const clients = useMemo(() => {
    const merged = new Map<string, RoomClient>(liveClients);
    return bufferedClient ? merged.set(bufferedClient.roomId, bufferedClient) : merged;
  }, [liveClients, bufferedClient]);
  const activeClient = (activeRoomId && clients.get(activeRoomId)) || null;
  const activeLiveClient = activeRoomId ? liveClients.get(activeRoomId) : undefined;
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
    error,
    cleanupAllClients() {
      cleanupWebRTCClients();
      buffered.removeAll();
    },
    cleanupWebRTCClients,
    recoverBufferedClients: () => buffered.recover("online"),
    /** For when the network is back. */
    tryLiveStreamAgain: live.tryAgain,
  };
}

export type MeetingRoomConnections = ReturnType<typeof useMeetingRoomConnections>;
