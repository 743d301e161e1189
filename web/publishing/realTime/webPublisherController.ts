import { authApi } from "../../api/authApi";
import { clearedPlaybackState, PLAYBACK_STATE_EVENT } from "../../playback/sync/playbackStateMessage";
import { getSocket } from "../../realtime/socket";
import { extraPresentingFlagAtom } from "../../stores/activityState";
import { localFileListAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { forgetRoom } from "../../streaming/seat/publisherSeat";
import { addOwnPresentation } from "../../streaming/store/liveState";
import { streaming } from "../../streaming/streaming";
import { WebFilePlayer } from "../filePlayer/webFilePlayer";
import { createWebPublisherController, isWebPublishInFlight } from "./createWebPublisherController";
import { JanusPublisherClient } from "./janusPublisherClient";
import { startPublishReporting } from "./publishReporting";

/** The page's one browser publisher. */
export const webPublisherController = createWebPublisherController({
  captureScreen: (options) => navigator.mediaDevices.getDisplayMedia(options),
  selectedFile() {
    const { files, selectedId } = sharedStore.get(localFileListAtom);
    return files.find(({ id }) => id === selectedId)?.file;
  },
  startConnection: streaming.seat.startConnection,
  giveBackSeat: streaming.seat.giveBackSoon,
  forgetRoom,
  fetchToken: async () => (await authApi.getJanusToken()).token,
  createClient: () => new JanusPublisherClient(),
  createPlayer: (file) => new WebFilePlayer(file),
  announceReady: () => getSocket()?.emit("publisher-ready", {}),
  clearRoomPlayback: (roomId) => getSocket()?.emit(PLAYBACK_STATE_EVENT, clearedPlaybackState(roomId)),
  startReporting: startPublishReporting,
});

const snapshotAtom = atom(webPublisherController.getSnapshot());
export const webPublisherAtom = atom((get) => get(snapshotAtom));

/** Until the seat is free again. */
const isOnAirAtom = atom((get) => {
  const { lifecycle } = get(snapshotAtom);
  return isWebPublishInFlight(lifecycle) || lifecycle.status === "stopping";
});

webPublisherController.subscribe(() => {
  const snapshot = webPublisherController.getSnapshot();
  sharedStore.set(snapshotAtom, snapshot);
  sharedStore.set(extraPresentingFlagAtom, isWebPublishInFlight(snapshot.lifecycle));
});

addOwnPresentation({ isLiveAtom: isOnAirAtom, stop: webPublisherController.stop });

window.addEventListener("pagehide", ({ persisted }) => {
  if (!persisted) webPublisherController.reportUnload();
});
