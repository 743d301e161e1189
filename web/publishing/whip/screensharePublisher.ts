import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { desktopBridge } from "../../platform/desktopBridge";
import { streamEvents } from "../../realtime/events/streams";
import { onEvents } from "../../realtime/onEvents";
import { followSocket } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { onForeignClaim } from "../../streaming/seat/seatClaims";
import { showPresentedCaptureEnded, showStreamLapsed } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { publishIceServers } from "../../webrtc/iceServers";
import { CAPTURED_SOUND, captureDisplay } from "../screenPicker";
import { createScreensharePublisher } from "./createScreensharePublisher";
import { createScreensharePipeline } from "./screensharePipeline";
import { startScreenshareReporting } from "./screenshareReporting";
import { openWhipConnection } from "./whipConnection";
import { browserTraits } from "./whipOffer";

/** The page's one buffered screenshare. */
export const screensharePublisher = createScreensharePublisher({
  pickCapture: () =>
    captureDisplay({
      video: true,
      // Only Chrome captures any.
      audio: browserTraits().isChrome && { ...CAPTURED_SOUND, channelCount: { ideal: 2 } },
    }),
  held: ownSeat,
  startConnection: streaming.seat.startConnection,
  fetchIceServers: publishIceServers,
  async authorize({ streamId, serverIp, region }) {
    setActivePlaybackScope({ kind: "publisher", roomId: streamId, serverIp, region });
    await ensurePlaybackCookie({ force: true, oneShot: true });
  },
  connect: openWhipConnection,
  announceReady: () => ownSeat.announce({ sourceType: "meeting-room" }),
  startReporting: startScreenshareReporting,
  warn: (title, body) => toast.warning(title, body),
  // The console knows what it was.
  tellCaptureEnded: () => void (desktopBridge() || showPresentedCaptureEnded()),
  tellLost: showStreamLapsed,
});

streaming.addPipeline(createScreensharePipeline(screensharePublisher));

const { noteOwnStart, letGo, leave } = screensharePublisher;

followSocket((socket) =>
  onEvents(socket, streamEvents.toPage, {
    "stream-started": ({ userId, roomId }) => {
      if (userId === sharedStore.get(currentUserIdAtom)) noteOwnStart(roomId);
    },
  }),
);
onForeignClaim(() => letGo("another window took over publishing"));

window.addEventListener("pagehide", ({ persisted }) => {
  if (!persisted) leave();
});
