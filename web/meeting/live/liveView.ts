import { authApi } from "../../api/authApi";
import { gaConfigApi } from "../../api/gaConfigApi";
import { iceServersApi } from "../../api/iceServersApi";
import { getDeviceType, getOperatingSystem, hasWebRTC } from "../../platform/platform";
import type { WatchAnswer } from "../../realtime/events/streams";
import { currentIdentityAtom, currentUserIdAtom } from "../../stores/identityState";
import { activeRoomIdAtom, watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { startWorkerAhead } from "../../webrtc/frames/ptsTracker";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";
import { onRoomEvent } from "../streams/roomEvents";
import { onStageReachable, streamsAtom, tellStage } from "../streams/streamsState";
import { isBlockingWatchError } from "../streams/watchErrors";
import { firstPictureTracker } from "./firstPictureTracker";
import { JanusViewerClient } from "./janusViewerClient";
import { LiveConnection, type LiveTarget } from "./liveConnection";

/** Set when the page can't connect at all, so that nothing but a reload helps. */
export const liveErrorAtom = atom<Error | null>(null);

interface LiveViewDeps {
  watchStream(
    roomId: string,
    displayName?: string,
    deviceType?: string,
    operatingSystem?: string,
  ): Promise<WatchAnswer>;
  reportNoPublisher(roomId: string): void;
}

const liveTargetAtom = atom(
  (get): LiveTarget => ({
    streams: get(streamsAtom),
    viewerId: get(currentUserIdAtom),
    activeRoomId: get(activeRoomIdAtom),
  }),
);

export type LiveView = ReturnType<typeof openLiveView>;

export interface LiveRoom {
  readonly roomId: string;
  readonly client: JanusViewerClient;
}

/** The live room that the page is connected to, or connecting. */
export const liveRoomAtom = atom<LiveRoom | null>(null);

/** Connects the page to the live room on its stage, which `liveRoomAtom` holds. */
export function openLiveView({ watchStream, reportNoPublisher }: LiveViewDeps) {
  const connection: LiveConnection<JanusViewerClient> = new LiveConnection({
    canReceive: hasWebRTC(),
    createClient: () => new JanusViewerClient(),
    fetchToken: () => authApi.getJanusToken().then(({ token }) => token),
    watch: (roomId) =>
      watchStream(roomId, sharedStore.get(currentIdentityAtom)?.name, getDeviceType(), getOperatingSystem()),
    isRefusal: isBlockingWatchError,
    reportNoPublisher,
    firstPicture: firstPictureTracker,
    onClientChanged() {
      sharedStore.set(liveRoomAtom, connection.current);
      meetingRoomStreams.updateClientsVersion();
    },
    onGivenUp: (roomId) => tellStage({ type: "givenUp", roomId }),
    onReached: () => tellStage({ type: "reachable" }),
    onError: (error) => sharedStore.set(liveErrorAtom, error),
  });
  connection.open();
  const want = () => connection.want(sharedStore.get(liveTargetAtom));
  const tryAgain = () => {
    tellStage({ type: "reachable" });
    connection.tryAgain();
  };
  const ending = new AbortController();
  const { signal } = ending;
  const subscriptions = [
    sharedStore.sub(liveTargetAtom, want),
    sharedStore.sub(watchRetryNonceAtom, tryAgain),
    onStageReachable(() => connection.tryAgain()),
    // What the first stream needs is there when it comes.
    startWorkerAhead(),
  ];
  want();
  onRoomEvent("janus-room-liveness", signal, (rooms) => connection.noteLiveness(rooms));
  onRoomEvent("force-disconnect-janus", signal, ({ roomId }) => connection.forceDisconnect(roomId));
  onRoomEvent("resubscribe-janus", signal, ({ roomId }) => connection.resubscribe(roomId));
  onRoomEvent("channel-restored", signal, () => connection.watchAgain());
  onRoomEvent("watch-refused", signal, ({ roomId }) => connection.noteRefusal(roomId));
  // A page's first connection starts the browser's media engine, which holds the page up: better while it waits.
  if ("RTCPeerConnection" in globalThis) setTimeout(() => new RTCPeerConnection().close());
  iceServersApi.getServers().catch(() => {});
  gaConfigApi.getGaConfig().catch(() => {});
  return {
    removeAll: () => connection.removeClient("nothing"),
    tryAgain,
    close() {
      ending.abort();
      for (const end of subscriptions) end();
      connection.close();
      sharedStore.set(liveErrorAtom, null);
    },
  };
}
