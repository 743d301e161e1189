import { CONNECTION_LOST_TEXT } from "../../../src/shared/streamingStatus";
import { authApi } from "../../api/authApi";
import { clearPlaybackState } from "../../playback/sync/playbackStateMessage";
import { connectedSocket, getSocket } from "../../realtime/socket";
import { browserFileList, localFileListAtom, selectedBrowserFileAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import {
  showPresentedCaptureEnded,
  showPresentedFileUnreadable,
  showStreamDisconnected,
} from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { WebFilePlayer } from "../filePlayer/webFilePlayer";
import { captureDisplay } from "../screenPicker";
import { createWebPublisherController, webPublisherLifecycleView } from "./createWebPublisherController";
import { JanusPublisherClient } from "./janusPublisherClient";
import { startPublishReporting } from "./publishReporting";

/** The page's one browser publisher. */
export const webPublisherController = createWebPublisherController({
  captureScreen: captureDisplay,
  selectedFile: () => sharedStore.get(selectedBrowserFileAtom),
  startConnection: streaming.seat.startConnection,
  async giveBackSeat(roomId) {
    // By now the room can show what the presenter started on another device.
    if (ownSeat.record()?.roomId === roomId) await streaming.seat.giveBackSoon(roomId);
  },
  holdsSeat: () => ownSeat.record() !== null,
  whenLost: (act) => ownSeat.whenLost("browser", act),
  loseSeat: ownSeat.lose,
  fetchToken: async () => (await authApi.getJanusToken()).token,
  createClient: () => new JanusPublisherClient(),
  createPlayer: (file) => new WebFilePlayer(file),
  announceReady: () => ownSeat.announce({}),
  clearRoomPlayback: (roomId) => clearPlaybackState(getSocket(), roomId),
  startReporting: startPublishReporting,
  hearsService: () => connectedSocket() !== null,
  tellConnectionLost: () => showStreamDisconnected(CONNECTION_LOST_TEXT),
  tellCaptureEnded: showPresentedCaptureEnded,
  tellFileUnreadable: showPresentedFileUnreadable,
});

const snapshotAtom = atom(webPublisherController.getSnapshot());
export const webPublisherAtom = atom((get) => get(snapshotAtom));

webPublisherController.subscribe(() => sharedStore.set(snapshotAtom, webPublisherController.getSnapshot()));

/** A capture or a file of this computer, sent by the browser in real time. */
streaming.addPipeline({
  name: "browser",
  stateAtom: atom((get) => {
    const { status } = get(snapshotAtom).lifecycle;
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
    if (file) await webPublisherController.prepareFile(file);
    if (signal.aborted) return;
    await webPublisherController.startPresenting(film, signal);
    const { file: shown } = webPublisherLifecycleView(webPublisherController.getSnapshot().lifecycle);
    // Refused, it neither goes live nor waits: the room stays on its video.
    const isDropped = file && file !== shown && file === sharedStore.get(selectedBrowserFileAtom);
    if (isDropped) browserFileList.select(sharedStore.get(localFileListAtom).presentingId);
  },
  stop: webPublisherController.stop,
});

window.addEventListener("pagehide", ({ persisted }) => {
  if (!persisted) webPublisherController.reportUnload();
});
