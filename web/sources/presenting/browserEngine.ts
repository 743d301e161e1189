import { isWebPublishInFlight } from "../../publishing/realTime/createWebPublisherController";
import {
  webPublisherController as controller,
  webPublisherAtom,
} from "../../publishing/realTime/webPublisherController";
import { browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { atom, sharedStore } from "../../stores/sharedStore";
import { captureToReadyItem } from "../rows/screenshareRow";
import type { PresentEngine } from "./presentEngine";

const lifecycleAtom = atom((get) => get(webPublisherAtom).lifecycle);

export const selectedBrowserFileAtom = atom((get) => {
  const { files, selectedId } = get(localFileListAtom);
  return files.find(({ id }) => id === selectedId)?.file;
});

/** A capture or a file of this computer, sent by the browser in real time. */
export const browserEngine: PresentEngine = {
  isLiveAtom: atom((get) => get(lifecycleAtom).status === "publishing"),
  isReadyAtom: atom((get) => {
    const { status } = get(lifecycleAtom);
    return status === "preview" || status === "starting" || get(selectedBrowserFileAtom) !== undefined;
  }),
  busyAtom: atom((get) => {
    const { status } = get(lifecycleAtom);
    return status === "starting" || status === "stopping" ? status : null;
  }),
  captureAtom: atom((get) => {
    const lifecycle = get(lifecycleAtom);
    const stream = lifecycle.status === "idle" ? null : lifecycle.previewStream;
    return stream && lifecycle.status !== "stopping" ? captureToReadyItem(stream) : null;
  }),
  async start(position) {
    const file = sharedStore.get(selectedBrowserFileAtom);
    if (controller.getSnapshot().lifecycle.status === "idle" && file) await controller.prepareFile(file);
    await controller.startPresenting(position);
  },
  release() {
    browserFileList.select(null);
    if (!isWebPublishInFlight(controller.getSnapshot().lifecycle)) void controller.stop("switch");
  },
};
