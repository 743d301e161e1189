import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { seekableFile } from "../../media/chunks/seekableFile";
import { measureFileKeyframeGap } from "../../media/container/keyframeGap";
import { extractPoster } from "../../media/thumbnails/poster";
import { drmActiveAtom } from "../../policy/securityState";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { type BrowserFile, browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { isReplaceableAtom, presentationAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { showFileNotAdded } from "../files/useLocalFileSelect";
import { isSomethingChosenAtom, presentInstead } from "./presenting";

/*
 * Files of this computer that the browser plays into the room in real time. The lists of stored files have their
 * own ways to select and remove.
 */

const findFile = (id: string) => sharedStore.get(localFileListAtom).files.find((one) => one.id === id);

/** The first file goes into the preview when nothing else is chosen. */
export function addBrowserFiles(files: readonly File[]): void {
  const added = browserFileList.addFiles(files);
  const [first] = added;
  if (first && !sharedStore.get(isSomethingChosenAtom) && !sharedStore.get(drmActiveAtom))
    selectBrowserFile(first.id);
  for (const entry of added) void describeFile(entry);
}

async function describeFile({ id, file }: BrowserFile): Promise<void> {
  const gap = await measureFileKeyframeGap(await seekableFile(file));
  if (gap !== null) browserFileList.setKeyframeGap(id, gap);
  const poster = await extractPoster(file);
  if (poster) browserFileList.setThumbnail(id, poster.dataUrl);
}

/** Puts the file into the preview; in the middle of a presentation it goes on air at once. */
export function selectBrowserFile(id: string): void {
  const entry = findFile(id);
  if (!entry) return;
  const isLive = sharedStore.get(isReplaceableAtom);
  const { phase } = sharedStore.get(presentationAtom);
  streaming.releaseOthers("browser");
  browserFileList.select(id);
  if (!isLive) void webPublisherController.prepareFile(entry.file);
  // A start that waits for its seat would still go live with the source that it began with.
  if (isLive || phase === "starting" || phase === "switching") void presentInstead("browser");
}

const isChosen = (id: string) => {
  const { selectedId, presentingId } = sharedStore.get(localFileListAtom);
  return id === selectedId || id === presentingId;
};

export function removeBrowserFile(id: string): void {
  if (isChosen(id)) void webPublisherController.stop();
  browserFileList.remove(id);
}

/** Uploads the file instead: viewers then load it from storage, where a seek is exact however rare its key frames. */
export async function bufferBrowserFile(id: string): Promise<void> {
  const entry = findFile(id);
  const isPresented = () => id === sharedStore.get(localFileListAtom).presentingId;
  if (!entry || isPresented()) return;
  try {
    streamingStoreActions.setPerFileStreamMode(entry.name, StreamMode.DAM);
    const [queued] = await uploadQueue.addFilesToQueue([entry.file]);
    // While the service is still busy with an earlier copy, the entry is all that the presenter has. And if it was started
    // meanwhile, removing it would end the presentation.
    if (queued && !isPresented()) removeBrowserFile(id);
  } catch (error) {
    console.error("[browserFiles] Failed to buffer the file:", error);
    showFileNotAdded(entry.name);
  }
}
