import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { type BrowserFile, browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { sharedStore } from "../../stores/sharedStore";
import { isLiveAtom } from "../../streaming/store/liveState";
import { browserEngine } from "./browserEngine";
import { PRESENT_ENGINES, presentInstead, releaseOthers } from "./presenting";

/** Lists picked files for real-time presenting, and previews the first when nothing else is chosen. */
export function addBrowserFiles(files: File[]): void {
  const [first] = browserFileList.addFiles(files);
  const isChosen = PRESENT_ENGINES.some(
    (engine) => sharedStore.get(engine.isReadyAtom) || sharedStore.get(engine.isLiveAtom),
  );
  if (first && !isChosen) selectBrowserFile(first.id);
}

const findFile = (id: string): BrowserFile | undefined =>
  sharedStore.get(localFileListAtom).files.find((one) => one.id === id);

/** Previews a file of this computer; in the middle of a presentation it goes on air at once. */
export function selectBrowserFile(id: string): void {
  const entry = findFile(id);
  if (!entry) return;
  const isLive = sharedStore.get(isLiveAtom);
  releaseOthers(browserEngine);
  browserFileList.select(id);
  if (isLive) void presentInstead(() => webPublisherController.startFilePresentation(entry.file));
  else void webPublisherController.prepareFile(entry.file);
}

export function removeBrowserFile(id: string): void {
  const { selectedId, presentingId } = sharedStore.get(localFileListAtom);
  if (id === selectedId || id === presentingId) void webPublisherController.stop();
  browserFileList.remove(id);
}
