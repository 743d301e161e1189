import { useEffect, useMemo, useRef, useState } from "react";
import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { announceRoom } from "../../api/viewerParams";
import { getDeviceType, getOperatingSystem } from "../../platform/platform";
import { prefetchHlsSource } from "../../playback/player/loader/hlsLoader";
import { type DAMClient, onSourceGone } from "../../playback/sync/damClient";
import { positionFromRecord } from "../../playback/sync/extrapolation";
import { useCurrentSocket } from "../../realtime/useCurrentSocket";
import {
  activeDamAssetIdAtom,
  getStoredPublisherRoomId,
  publisherRoomIdAtom,
} from "../../stores/activityState";
import {
  activeRoomIdAtom,
  pinnedRoomIdAtom,
  updateClientsVersion,
  watchBlockAtom,
  watchRetryNonceAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../state/meetingRoomStreams";
import { onRoomEvent } from "../streams/roomEvents";
import type { StreamsConnection } from "../streams/streamsConnection";
import { streamsAtom } from "../streams/streamsState";
import { BufferedConnection, type BufferedConnectionDeps, type BufferedTarget } from "./bufferedConnection";
import { loadPlayer } from "./loadPlayer";
import { sharedStaleSourceTracker } from "./staleSourceTracker";

interface DAMConnectionInput
  extends Pick<BufferedConnectionDeps, "meetingId">,
    Pick<StreamsConnection, "watchStream" | "removeStream"> {
  displayName: string | undefined;
}

const bufferedTargetAtom = atom(
  (get): BufferedTarget => ({
    streams: get(streamsAtom),
    activeRoomId: get(activeRoomIdAtom),
    pinnedRoomId: get(pinnedRoomIdAtom),
    blockedRoomId: get(watchBlockAtom)?.roomId ?? null,
  }),
);

/** The meeting page's connection to the buffered room on its stage. */
export function useDAMConnection(input: DAMConnectionInput) {
  const { meetingId } = input;
  const latest = useRef(input);
  latest.current = input;
  const [client, setClient] = useState<DAMClient | null>(null);
  const connection = useMemo(() => {
    const created: BufferedConnection = new BufferedConnection({
      meetingId,
      watch(roomId) {
        const { watchStream, displayName } = latest.current;
        const answer = watchStream(roomId, displayName, getDeviceType(), getOperatingSystem());
        // The stage asks for the player too, but only after rendering. There a failure is reported.
        loadPlayer().catch(() => {});
        return answer;
      },
      removeStream: (roomId, options) => latest.current.removeStream(roomId, options),
      setActiveRoomId: meetingRoomStreams.setActiveRoomId,
      authorize(scope, targetUrl) {
        setActivePlaybackScope(scope);
        void ensurePlaybackCookie({ targetUrl });
      },
      prefetch(client) {
        const url = client.getStream()?.manifestUrl;
        if (!url) return;
        void ensurePlaybackCookie({ targetUrl: url }).then(() => {
          if (client.getStream()?.manifestUrl !== url) return;
          announceRoom(client.roomId);
          prefetchHlsSource(url, positionFromRecord(null, client).position === 0);
        });
      },
      onClientChanged() {
        setClient(created.client);
        updateClientsVersion();
      },
      tracker: sharedStaleSourceTracker,
    });
    return created;
  }, [meetingId]);

  const socket = useCurrentSocket();
  useEffect(() => (socket ? connection.follow(socket) : undefined), [connection, socket]);

  useEffect(() => {
    const mounted = new AbortController();
    const { signal } = mounted;
    const select = () => {
      if (!signal.aborted) connection.want(sharedStore.get(bufferedTargetAtom));
    };
    const subscriptions = [
      // In a microtask, because the list and the active room change one after the other.
      sharedStore.sub(bufferedTargetAtom, () => queueMicrotask(select)),
      sharedStore.sub(watchRetryNonceAtom, () => queueMicrotask(() => connection.tryAgain())),
      onOwnFileStopped((roomId) => connection.noteOwnFileStopped(roomId)),
      onSourceGone((roomId) => connection.noteSourceGone(roomId)),
    ];
    onRoomEvent("channel-restored", signal, () => connection.watchAgain());
    onRoomEvent("watch-refused", signal, ({ roomId }) => connection.noteRefusal(roomId));
    select();
    return () => {
      mounted.abort();
      for (const unsubscribe of subscriptions) unsubscribe();
      connection.cleanupAllClients();
    };
  }, [connection]);

  const actions = useMemo(
    () => ({
      cleanupAllClients: () => connection.cleanupAllClients(),
      recoverActiveClient: (reason: string) => connection.recoverActiveClient(reason),
    }),
    [connection],
  );
  return { client, ...actions };
}

/** The publisher's room is forgotten when its file stops, so it is remembered while the file is presented. */
function onOwnFileStopped(listener: (roomId: string) => void): () => void {
  let ownRoomId: string | null = null;
  const check = () => {
    if (sharedStore.get(activeDamAssetIdAtom)) {
      ownRoomId = sharedStore.get(publisherRoomIdAtom) ?? getStoredPublisherRoomId() ?? ownRoomId;
    } else if (ownRoomId) {
      const roomId = ownRoomId;
      ownRoomId = null;
      listener(roomId);
    }
  };
  check();
  const subscriptions = [
    sharedStore.sub(activeDamAssetIdAtom, check),
    sharedStore.sub(publisherRoomIdAtom, check),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
