import { CONNECTION_LOST_TEXT } from "../../../src/shared/streamingStatus";
import { authApi } from "../../api/authApi";
import { clearPlaybackState } from "../../playback/sync/playbackStateMessage";
import { connectedSocket } from "../../realtime/socket";
import { browserFileList, localFileListAtom, selectedBrowserFileAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import {
  INTERRUPTION,
  START_AGAIN_TEXT,
  showPresentedCaptureEnded,
  showPresentedFileUnreadable,
  showStreamDisconnected,
} from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { StreamingError } from "../../streaming/streamingErrors";
import { toast } from "../../ui/toast";
import { WebFilePlayer } from "../filePlayer/webFilePlayer";
import { CAPTURED_SOUND, captureDisplay } from "../screenPicker";
import { createWebPublisherController, webPublisherLifecycleView } from "./createWebPublisherController";
import { JanusPublisherClient } from "./janusPublisherClient";
import { startPublishReporting } from "./publishReporting";

/** H.264 encoders refuse the full size of a 5K screen. */
const SCREEN_CAPTURE: DisplayMediaStreamOptions = {
  video: { frameRate: 30, width: { max: 3840 }, height: { max: 2160 } },
  audio: CAPTURED_SOUND,
};

function tellFailure(error: Error): void {
  const isWorthAnother =
    error instanceof StreamingError && webPublisherController.getSnapshot().lifecycle.status === "preview";
  const body = isWorthAnother ? `${error.message}. ${START_AGAIN_TEXT}` : error.message;
  toast.warning("Could not present", body, INTERRUPTION);
}

/** The page's one browser publisher. */
export const webPublisherController = createWebPublisherController({
  seat: streaming.seat,
  held: ownSeat,
  captureScreen: () => captureDisplay(SCREEN_CAPTURE),
  fetchToken: async () => (await authApi.getJanusToken()).token,
  createClient: () => new JanusPublisherClient(),
  createPlayer: (file) => new WebFilePlayer(file, { targetFps: 30 }),
  announceReady: () => ownSeat.announce({}),
  clearRoomPlayback: clearPlaybackState,
  startReporting: startPublishReporting,
  hearsService: () => connectedSocket() !== null,
  tellFailure,
  tellConnectionLost: () => showStreamDisconnected(CONNECTION_LOST_TEXT),
  tellCaptureEnded: showPresentedCaptureEnded,
  tellFileUnreadable: showPresentedFileUnreadable,
});

/** Has what is picked wait for Start, in place of everything else. Resolves with whether something was picked. */
export async function chooseScreen(onPicked?: () => void): Promise<boolean> {
  if (!(await webPublisherController.prepareScreen(onPicked))) return false;
  streaming.releaseOthers("browser");
  // Still selected, a file would take the capture's place when that ends, and end it when it is removed.
  browserFileList.select(null);
  return true;
}

export const webPublisherAtom = webPublisherController.snapshotAtom;

/** A capture or a file of this computer, sent by the browser in real time. */
streaming.addPipeline({
  name: "browser",
  stateAtom: atom((get) => {
    const { status } = get(webPublisherAtom).lifecycle;
    if (status === "starting" || status === "stopping") return status;
    if (status === "publishing") return "live";
    return status === "preview" || get(selectedBrowserFileAtom) ? "ready" : "idle";
  }),
  select: async () => ({ success: sharedStore.get(selectedBrowserFileAtom) !== undefined }),
  release() {
    browserFileList.select(null);
    webPublisherController.forget();
  },
  async start(_source, { signal, film }) {
    const file = sharedStore.get(selectedBrowserFileAtom);
    if (file) webPublisherController.prepareFile(file);
    await webPublisherController.startPresenting(film, signal);
    const { file: shown } = webPublisherLifecycleView(webPublisherController.getSnapshot().lifecycle);
    // Refused, it neither goes live nor waits: the room stays on its video.
    const isDropped = file && file !== shown && file === sharedStore.get(selectedBrowserFileAtom);
    if (isDropped) browserFileList.select(sharedStore.get(localFileListAtom).presentingId);
  },
  stop: webPublisherController.stop,
});
