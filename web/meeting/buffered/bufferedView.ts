import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { announceRoom } from "../../api/viewerParams";
import { loadWithRetries } from "../../lib/loadWithRetries";
import { getDeviceType, getOperatingSystem } from "../../platform/platform";
import { prefetchHlsSource } from "../../playback/player/loader/hlsLoader";
import { onSourceGone } from "../../playback/sync/damClient";
import { positionFromRecord } from "../../playback/sync/extrapolation";
import { getPlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { activeDamAssetIdAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { currentIdentityAtom } from "../../stores/identityState";
import { activeRoomIdAtom, watchBlockAtom, watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";
import { onRoomEvent } from "../streams/roomEvents";
import type { StreamsConnection } from "../streams/streamsConnection";
import { onStageReachable, streamsAtom, tellStage } from "../streams/streamsState";
import { bufferedClientAtom } from "./bufferedClient";
import { BufferedConnection, type BufferedTarget } from "./bufferedConnection";
import { loadPlayer } from "./loadPlayer";
import { sharedStaleSourceTracker } from "./staleSourceTracker";

const bufferedTargetAtom = atom(
  (get): BufferedTarget => ({
    streams: get(streamsAtom),
    activeRoomId: get(activeRoomIdAtom),
    blockedRoomId: get(watchBlockAtom)?.roomId ?? null,
  }),
);

interface BufferedViewDeps {
  meetingId: string;
  streams: Pick<StreamsConnection, "watchStream" | "removeStream">;
}

/** Connects the page to the buffered room on its stage, whose client `bufferedClientAtom` holds. */
export function openBufferedView({ meetingId, streams }: BufferedViewDeps) {
  const connection: BufferedConnection = new BufferedConnection({
    meetingId,
    watch(roomId) {
      const displayName = sharedStore.get(currentIdentityAtom)?.name;
      const answer = streams.watchStream(roomId, displayName, getDeviceType(), getOperatingSystem());
      // The stage asks for the player too, but only after rendering.
      loadWithRetries(loadPlayer, () => {});
      return answer;
    },
    removeStream: streams.removeStream,
    onGivenUp: (roomId) => tellStage({ type: "givenUp", roomId }),
    onReached: () => tellStage({ type: "reachable" }),
    authorize(scope, targetUrl) {
      setActivePlaybackScope(scope);
      // A refusal from an outage doesn't count.
      void ensurePlaybackCookie({ targetUrl, oneShot: true });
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
      sharedStore.set(bufferedClientAtom, connection.client);
      meetingRoomStreams.updateClientsVersion();
    },
    records: getPlaybackRecordChannel(),
    tracker: sharedStaleSourceTracker,
  });
  const ending = new AbortController();
  const { signal } = ending;
  const select = () => connection.want(sharedStore.get(bufferedTargetAtom));
  const tryAgain = () => {
    // The stage can have gone on to another presentation: the one before must not be asked for once more.
    select();
    connection.tryAgain();
  };
  const subscriptions = [
    connection.listen(),
    sharedStore.sub(bufferedTargetAtom, select),
    sharedStore.sub(watchRetryNonceAtom, tryAgain),
    onStageReachable(tryAgain),
    onOwnFileStopped((roomId) => connection.noteOwnFileStopped(roomId)),
    onSourceGone((roomId) => connection.noteSourceGone(roomId)),
  ];
  onRoomEvent("channel-restored", signal, () => connection.watchAgain());
  onRoomEvent("watch-refused", signal, ({ roomId }) => connection.noteRefusal(roomId));
  select();
  return {
    removeAll: () => connection.cleanupAllClients(),
    recover: (reason: string) => connection.recoverActiveClient(reason),
    close() {
      ending.abort();
      for (const unsubscribe of subscriptions) unsubscribe();
      connection.cleanupAllClients();
      sharedStore.set(bufferedClientAtom, null);
    },
  };
}

export type BufferedView = ReturnType<typeof openBufferedView>;

const ownFileRoomIdAtom = atom((get) => (get(activeDamAssetIdAtom) ? get(publisherRoomIdAtom) : null));

function onOwnFileStopped(listener: (roomId: string) => void): () => void {
  let former: string | null = null;
  return followAtom(ownFileRoomIdAtom, (roomId) => {
    const stopped = roomId === null && former;
    former = roomId;
    if (stopped) listener(stopped);
  });
}
