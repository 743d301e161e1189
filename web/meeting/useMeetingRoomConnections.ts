import { useEffect } from "react";
import { activeRoomIdAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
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
  const { clients, error, clientsVersion, cleanupAllClients, connectAgain } = useJanusConnection({
    watchStream,
    displayName,
    reportNoPublisher,
  });
  useFollowPin(meetingId);
  useMirisWatch(streams, watchStream, displayName);
  useThumbnailInvalidation();

  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const activeStream = useAtomValue(activeStreamAtom);
  const activeClient = (activeRoomId && clients.get(activeRoomId)) || null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a client that was replaced has another version
  useEffect(() => {
    if (activeRoomId && activeClient) return offerFrameTimes(activeRoomId, activeClient);
  }, [activeRoomId, activeClient, clientsVersion]);

  return {
    ...list,
    clients,
    activeClient,
    activeRoomId,
    activeStream,
    watermark: activeRoomId ? watermarks[activeRoomId] : undefined,
    error,
    cleanupAllClients,
    connectAgain,
  };
}
