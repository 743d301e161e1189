import { CONNECTION_LOST_TEXT } from "../../../src/shared/streamingStatus";
import { authApi } from "../../api/authApi";
import { clearPlaybackState } from "../../playback/sync/playbackStateMessage";
import { connectedSocket, getSocket } from "../../realtime/socket";
import { browserFileList, selectedBrowserFileAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { showPresentedFileUnreadable, showStreamDisconnected } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { WebFilePlayer } from "../filePlayer/webFilePlayer";
import { captureDisplay } from "../screenPicker";
import { createWebPublisherController, isWebPublishInFlight } from "./createWebPublisherController";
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
  loseSeat: ownSeat.lose,
  fetchToken: async () => (await authApi.getJanusToken()).token,
  createClient: () => new JanusPublisherClient(),
  createPlayer: (file) => new WebFilePlayer(file),
  announceReady: () => ownSeat.announce({}),
  clearRoomPlayback: (roomId) => clearPlaybackState(getSocket(), roomId),
  startReporting: startPublishReporting,
  hearsService: () => connectedSocket() !== null,
  tellConnectionLost: () => showStreamDisconnected(CONNECTION_LOST_TEXT),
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
    if (!isWebPublishInFlight(webPublisherController.getSnapshot().lifecycle)) {
      void webPublisherController.stop("switch");
    }
  },
  async start(_source, { signal, position }) {
    const file = sharedStore.get(selectedBrowserFileAtom);
    const isIdle = webPublisherController.getSnapshot().lifecycle.status === "idle";
    if (isIdle && file) await webPublisherController.prepareFile(file);
    if (!signal.aborted) await webPublisherController.startPresenting(position);
  },
  stop: webPublisherController.stop,
});

window.addEventListener("pagehide", ({ persisted }) => {
  if (!persisted) webPublisherController.reportUnload();
});
