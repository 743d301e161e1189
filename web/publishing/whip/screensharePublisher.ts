import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { screenshareRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { registerOwnRoomIdGetter } from "../../streaming/seat/ownRooms";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { onForeignClaim } from "../../streaming/seat/seatClaims";
import { showPresentedCaptureEnded, showStreamLapsed } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { publishIceServers } from "../../webrtc/iceServers";
import { CAPTURED_SOUND, captureDisplay } from "../screenPicker";
import { createScreensharePublisher } from "./createScreensharePublisher";
import { createScreensharePipeline } from "./screensharePipeline";
import { startScreenshareReporting } from "./screenshareReporting";
import { isPickingCaptureAtom } from "./screenshareState";
import { openWhipConnection } from "./whipConnection";
import { browserTraits } from "./whipOffer";

let openPickers = 0;
const countPickers = (change: 1 | -1) => {
  openPickers += change;
  sharedStore.set(isPickingCaptureAtom, openPickers > 0);
};

async function captureScreen(): Promise<MediaStream> {
  countPickers(1);
  // Only Chrome captures any.
  const audio = browserTraits().isChrome && { ...CAPTURED_SOUND, channelCount: { ideal: 2 } };
  return captureDisplay({ video: true, audio }).finally(() => countPickers(-1));
}

/** The page's one buffered screenshare. */
export const screensharePublisher = createScreensharePublisher({
  seat: streaming.seat,
  held: ownSeat,
  captureScreen,
  fetchIceServers: publishIceServers,
  async authorize({ streamId, serverIp, region }) {
    setActivePlaybackScope({ kind: "publisher", roomId: streamId, serverIp, region });
    await ensurePlaybackCookie({ force: true, oneShot: true });
  },
  connect: openWhipConnection,
  announceReady: () => ownSeat.announce({ sourceType: "meeting-room" }),
  startReporting: startScreenshareReporting,
  // The console knows what it was.
  tellCaptureEnded: () => void (getDesktopBridge() || showPresentedCaptureEnded()),
  tellConnectionLost: showStreamLapsed,
});

streaming.addPipeline(createScreensharePipeline(screensharePublisher));
registerOwnRoomIdGetter(() => sharedStore.get(screenshareRoomIdAtom));

const { noteOwnStart, letGo } = screensharePublisher;

hear(streamEvents, {
  "stream-started": ({ userId, roomId }) => {
    if (userId === sharedStore.get(currentUserIdAtom)) noteOwnStart(roomId);
  },
});
onForeignClaim(() => letGo("[WhipScreenshare] another window took over publishing — releasing our capture"));
