import { gaConfigApi } from "../api/gaConfigApi";
import { sendDesktopPublisherSourceUpdate } from "../media/info/publisherSourceUpdate";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { type ControlBody, getPlaybackRecordChannel } from "../playback/sync/playbackRecordChannel";
import { PLAYBACK_STATE_EVENT } from "../playback/sync/playbackStateMessage";
import { getSocket } from "../realtime/socket";
import { sharedStore } from "../stores/sharedStore";
import { provideSignOutCleaner } from "../stores/signOutCleaners";
import { toast } from "../ui/toast";
import { isGaFilterEnabled } from "../webrtc/iceCandidateFilter";
import { publishIceServers } from "../webrtc/iceServers";
import { askToSignIn } from "./askToSignIn";
import { createStreaming } from "./createStreaming";
import type { PublishRoute } from "./pipelines/startPublishingPayload";
import { onSeatEnd, ownSeat } from "./seat/ownSeat";
import { sendWatermarkToNewRoom, setWatermark } from "./setWatermark";
import { seatReleaseFailureCountAtom } from "./store/streamingState";
import { INTERRUPTION, showSeatKept } from "./store/streamNotices";

async function findRoute(): Promise<PublishRoute> {
  const [{ gaAnycastIp }, iceServers] = await Promise.all([gaConfigApi.getGaConfig(), publishIceServers()]);
  return {
    anycastIp: gaAnycastIp,
    isThroughAccelerator: gaAnycastIp !== null && isGaFilterEnabled(),
    iceServers,
  };
}

const controlRoom = (roomId: string, command: ControlBody) =>
  void getPlaybackRecordChannel().control(roomId, command);

/** Presenting, for plain functions. Components have `useStreaming`. */
export const streaming = {
  ...createStreaming({
    engine: () => getDesktopBridge()?.streaming,
    held: ownSeat,
    findRoute,
    startUrl: async () => (await getDesktopBridge()?.getDesktopStartUrl()) ?? null,
    announceSource: sendDesktopPublisherSourceUpdate,
    announceReady: (sourceType) => ownSeat.announce({ sourceType }),
    // Also after an outage: the room goes on with another source.
    clearRoomPlayback: (roomId) => getSocket()?.emit(PLAYBACK_STATE_EVENT, { cleared: true, roomId }),
    pauseRoomAt: (roomId, pauseAtFileTime) => controlRoom(roomId, { action: "pause", pauseAtFileTime }),
    loopRoom: (roomId) => controlRoom(roomId, { action: "loop", loop: true }),
    sendWatermark: sendWatermarkToNewRoom,
    showError: (title, body) => toast.error(title, body, INTERRUPTION),
    warn: (title, body) => toast.warning(title, body, INTERRUPTION),
    tellSeatKept() {
      sharedStore.set(seatReleaseFailureCountAtom, (count) => count + 1);
      showSeatKept();
    },
    askToSignIn,
  }),
  setWatermark,
};

onSeatEnd((end) => void streaming.end(end));

provideSignOutCleaner("presentation", () => void streaming.resetStreaming());
