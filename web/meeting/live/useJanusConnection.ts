import { useCallback, useEffect, useRef, useState } from "react";
import { authApi } from "../../api/authApi";
import { gaConfigApi } from "../../api/gaConfigApi";
import { iceServersApi } from "../../api/iceServersApi";
import { getDeviceType, getOperatingSystem } from "../../platform/platform";
import type { WatchAnswer } from "../../realtime/events/streams";
import { currentUserIdAtom } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  clientsVersionAtom,
  pinnedRoomIdAtom,
  watchRetryNonceAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { startWorkerAhead } from "../../webrtc/frames/ptsTracker";
import { meetingRoomStreams } from "../state/meetingRoomStreams";
import { onRoomEvent } from "../streams/roomEvents";
import { streamsAtom } from "../streams/streamsState";
import { isBlockingWatchError } from "../streams/watchErrors";
import { firstPictureTracker } from "./firstPictureTracker";
import { JanusViewerClient } from "./janusViewerClient";
import { LiveConnection, type LiveTarget } from "./liveConnection";
import { unreachableRoomIdsAtom } from "./unreachableRooms";

export interface JanusConnectionInput {
  watchStream(
    roomId: string,
    displayName?: string,
    deviceType?: string,
    operatingSystem?: string,
  ): Promise<WatchAnswer>;
  displayName: string | undefined;
  reportNoPublisher(roomId: string): void;
}

const liveTargetAtom = atom(
  (get): LiveTarget => ({
    streams: get(streamsAtom),
    viewerId: get(currentUserIdAtom),
    activeRoomId: get(activeRoomIdAtom),
    pinnedRoomId: get(pinnedRoomIdAtom),
  }),
);

/** The meeting page's one connection to the live room on its stage. `clients` is the same map all the time. */
export function useJanusConnection(input: JanusConnectionInput) {
  const latest = useRef(input);
  latest.current = input;
  const [error, setError] = useState<Error | null>(null);
  const [connection] = useState(
    () =>
      new LiveConnection({
        createClient: () => new JanusViewerClient(),
        fetchToken: () => authApi.getJanusToken().then(({ token }) => token),
        watch: (roomId) =>
          latest.current.watchStream(
            roomId,
            latest.current.displayName,
            getDeviceType(),
            getOperatingSystem(),
          ),
        isRefusal: isBlockingWatchError,
        reportNoPublisher: (roomId) => latest.current.reportNoPublisher(roomId),
        firstPicture: firstPictureTracker,
        setActiveRoomId: (roomId) =>
          roomId === null
            ? meetingRoomStreams.resetActiveRoomId()
            : meetingRoomStreams.setActiveRoomId(roomId),
        removeAvailableStream: meetingRoomStreams.removeAvailableStream,
        onClientsChanged: meetingRoomStreams.updateClientsVersion,
        onUnreachable: (roomIds) => sharedStore.set(unreachableRoomIdsAtom, roomIds),
        onError: setError,
      }),
  );

  useEffect(() => {
    connection.open();
    const tell = () => connection.want(sharedStore.get(liveTargetAtom));
    // Not from rendering, or the video would wait for the whole room to render; and after all batched changes.
    const stopFollowing = sharedStore.sub(liveTargetAtom, () => queueMicrotask(tell));
    tell();
    const mounted = new AbortController();
    onRoomEvent("janus-room-liveness", mounted.signal, (rooms) => connection.noteLiveness(rooms));
    onRoomEvent("force-disconnect-janus", mounted.signal, ({ roomId }) => connection.forceDisconnect(roomId));
    onRoomEvent("resubscribe-janus", mounted.signal, ({ roomId }) => connection.resubscribe(roomId));
    onRoomEvent("channel-restored", mounted.signal, () => connection.watchAgain());
    onRoomEvent("watch-refused", mounted.signal, ({ roomId }) => connection.noteRefusal(roomId));
    // What the first stream needs is there when it comes.
    const endUnusedWorker = startWorkerAhead();
    iceServersApi.getServers().catch(() => {});
    gaConfigApi.getGaConfig().catch(() => {});
    return () => {
      mounted.abort();
      endUnusedWorker();
      stopFollowing();
      connection.close();
    };
  }, [connection]);

  const retryNonce = useAtomValue(watchRetryNonceAtom);
  const lastNonce = useRef(retryNonce);
  useEffect(() => {
    if (retryNonce === lastNonce.current) return;
    lastNonce.current = retryNonce;
    connection.tryAgain();
  }, [connection, retryNonce]);

  const clientsVersion = useAtomValue(clientsVersionAtom);
  const cleanupAllClients = useCallback(() => connection.removeAll(), [connection]);
  const connectAgain = useCallback(() => connection.tryAgain(), [connection]);
  return { clients: connection.clients, error, clientsVersion, cleanupAllClients, connectAgain };
}
