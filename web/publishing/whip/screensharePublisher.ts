import { endCauseProps, endLivePublishes } from "../../analytics/livePublishes";
import { mixpanelService } from "../../analytics/service";
import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { seatEvents } from "../../realtime/events/seat";
import { streamEvents } from "../../realtime/events/streams";
import { onEvents } from "../../realtime/onEvents";
import { holdPublisherHeartbeat } from "../../realtime/publisherHeartbeat";
import { followSocket } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { announceReady } from "../../streaming/publisherReady";
import { lockPublisherSeat } from "../../streaming/seat/lockPublisherSeat";
import { handlePublisherReadyFailed } from "../../streaming/seat/publisherReadyFailed";
import { seatContext } from "../../streaming/seat/publisherSeat";
import { sendWatermarkToNewRoom } from "../../streaming/setWatermark";
import { isOwnReleaseEcho } from "../../streaming/store/streamingGuards";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { publishIceServers } from "../../webrtc/iceServers";
import { CAPTURED_SOUND } from "../screenPicker";
import { createScreensharePublisher } from "./createScreensharePublisher";
import { announceScreenshareClaim, onForeignClaim } from "./screenshareChannel";
import { createScreensharePipeline } from "./screensharePipeline";
import { startScreenshareReporting } from "./screenshareReporting";
import { openWhipConnection } from "./whipConnection";
import { browserTraits } from "./whipOffer";

let endHeartbeat = () => {};

/** The page's one buffered screenshare. */
export const screensharePublisher = createScreensharePublisher({
  pickCapture: () =>
    navigator.mediaDevices.getDisplayMedia({
      video: true,
      // Only Chrome captures any.
      audio: browserTraits().isChrome && { ...CAPTURED_SOUND, channelCount: { ideal: 2 } },
    }),
  fetchIceServers: publishIceServers,
  lockSeat: (request, signal) => lockPublisherSeat({ ...request, ...seatContext() }, signal),
  explainRefusal: streaming.seat.explainRefusal,
  giveBackSeat: streaming.giveBackSeat,
  async authorize({ streamId, serverIp, region }) {
    setActivePlaybackScope({ kind: "publisher", roomId: streamId, serverIp, region });
    await ensurePlaybackCookie({ force: true, oneShot: true });
  },
  connect: openWhipConnection,
  onSeat(seat) {
    endHeartbeat();
    streamingStoreActions.setMeetingWithRoles(seat?.meetingWithRoles ?? null);
    if (seat) mixpanelService.setMeetingIdFromSeat(seat.meetingWithRoles);
  },
  announceLive() {
    announceReady({ sourceType: "meeting-room" });
    endHeartbeat = holdPublisherHeartbeat();
    sendWatermarkToNewRoom();
    announceScreenshareClaim();
  },
  startReporting: startScreenshareReporting,
  warn: (title, body) => toast.warning(title, body),
});

streaming.addPipeline(createScreensharePipeline(screensharePublisher));

const { ownRoomId, noteOwnStart, isHolding, letGo, endedByService, leave, stop } = screensharePublisher;

function endFromService(
  roomId: string,
  why: "seat-released" | "superseded",
  extra?: Record<string, unknown>,
): void {
  if (ownRoomId() !== roomId) return;
  endLivePublishes({ kinds: ["screenshare"], roomId, endReason: why, extra });
  endedByService(roomId, why);
}

followSocket((socket) => {
  const ends = [
    onEvents(socket, seatEvents.toPage, {
      "publisher-ready-failed": (failure, delivery) =>
        void handlePublisherReadyFailed(
          failure,
          { getOwnRoomId: ownRoomId, onCancel: () => stop("seat-released") },
          delivery,
        ),
    }),
    onEvents(socket, streamEvents.toPage, {
      "stream-started": ({ userId, roomId }) => {
        if (userId === sharedStore.get(currentUserIdAtom)) noteOwnStart(roomId);
      },
      "stream-stopped": ({ roomId, reason, cause }) => {
        if (reason !== "seat-released" || isOwnReleaseEcho(roomId, cause)) return;
        endFromService(roomId, reason, endCauseProps({ cause }));
      },
      "stream-superseded": ({ oldRoomId }) => endFromService(oldRoomId, "superseded"),
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
});

onForeignClaim(() => {
  if (isHolding()) void letGo("another window took over publishing");
});

window.addEventListener("beforeunload", leave);
window.addEventListener("pagehide", ({ persisted }) => {
  if (!persisted) leave();
});
