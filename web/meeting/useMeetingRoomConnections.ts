import { useEffect } from "react";
import { activeRoomIdAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { bufferedClientAtom } from "./buffered/bufferedClient";
import { liveErrorAtom, liveRoomAtom } from "./live/liveView";
import type { MeetingVisit } from "./meetingVisit";
import { offerFrameTimes } from "./offerFrameTimes";
import { activeStreamAtom, streamListAtom } from "./streams/streamsState";
import { useMirisWatch } from "./streams/useMirisWatch";
import { useThumbnailInvalidation } from "./streams/useThumbnailInvalidation";
import { useStillWatermarks } from "./strip/useStillWatermarks";

/** What the meeting shows, and the clients that receive it. */
export function useMeetingRoomConnections(visit: MeetingVisit) {
  const { live, buffered } = visit;
  const { watchStream } = visit.streams;
  const { streams, watermarks, isLoading } = useAtomValue(streamListAtom);
  useMirisWatch(streams, watchStream);
  useStillWatermarks(watchStream);
  useThumbnailInvalidation();

  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const activeStream = useAtomValue(activeStreamAtom);
  const liveRoom = useAtomValue(liveRoomAtom);
  const bufferedClient = useAtomValue(bufferedClientAtom);
  const activeLiveClient = liveRoom?.roomId === activeRoomId ? liveRoom?.client : undefined;
  const activeClient = bufferedClient?.roomId === activeRoomId ? bufferedClient : (activeLiveClient ?? null);
  useEffect(() => {
    if (activeRoomId && activeLiveClient) return offerFrameTimes(activeRoomId, activeLiveClient);
  }, [activeRoomId, activeLiveClient]);

  return {
    streams,
    watermarks,
    isLoading,
    activeClient,
    activeRoomId,
    activeStream,
    watermark: activeRoomId ? watermarks[activeRoomId] : undefined,
    error: useAtomValue(liveErrorAtom),
    cleanupAllClients() {
      live.removeAll();
      buffered.removeAll();
    },
    cleanupWebRTCClients: live.removeAll,
    /** For when the network is back. */
    connectAgain() {
      live.tryAgain();
      buffered.recover("online");
    },
  };
}

export type MeetingRoomConnections = ReturnType<typeof useMeetingRoomConnections>;
