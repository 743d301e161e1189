import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { isSameName } from "../../lib/fileNames";
import { noteAudioTracks } from "../../media/audioTracks";
import { seekableFile } from "../../media/chunks/seekableFile";
import { measureFileKeyframeGap } from "../../media/container/keyframeGap";
import { extractPoster } from "../../media/thumbnails/poster";
import { drmActiveAtom } from "../../policy/securityState";
import { filePositions } from "../../publishing/filePlayer/filePositions";
import { isAudioDecodable } from "../../publishing/filePlayer/isAudioDecodable";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { type BrowserFile, browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { isPresentationUnderWayAtom, isReplaceableAtom, presentationAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { noteViewerLoss } from "../../stores/viewerLosses";
import { StreamMode } from "../../stores/vocabulary";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { findLocalFile, type ListedEntry, type PickedFile, sortPickedFiles } from "../files/pickedFile";
import { cancelCapture, isSomethingChosenAtom, presentInstead } from "./presenting";

/*
 * Files of this computer that the browser plays into the room in real time. The lists of stored files have their
 * own ways to select and remove.
 */

const findFile = (id: string) => sharedStore.get(localFileListAtom).files.find((one) => one.id === id);

const isNothingChosen = () => !sharedStore.get(isSomethingChosenAtom) && !sharedStore.get(drmActiveAtom);

/** The first file goes into the preview when nothing else is chosen. */
export function addBrowserFiles(files: readonly File[]): void {
  const added = browserFileList.addFiles(files);
  const [first] = added;
  if (first && isNothingChosen()) selectBrowserFile(first.id);
  for (const entry of added) void describeFile(entry);
}

async function describeFile({ id, file }: BrowserFile): Promise<void> {
  const gap = await measureFileKeyframeGap(await seekableFile(file));
  if (gap !== null) browserFileList.setKeyframeGap(id, gap);
  const poster = await extractPoster(file);
  if (poster) browserFileList.setThumbnail(id, poster.dataUrl);
  if ((await noteAudioTracks(id, file)) > 0 && !(await isAudioDecodable(file)))
    noteViewerLoss(id, { isUndecodable: true });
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

export function removeBrowserFile(id: string): void {
  const { selectedId, presentingId } = sharedStore.get(localFileListAtom);
  if (id === presentingId) void webPublisherController.stop();
  // Something else may be live.
  else if (id === selectedId) cancelCapture("browser");
  browserFileList.remove(id);
}

/** The entry of this name in the list of files that the browser plays. */
export function findBrowserFile(fileName: string): ListedEntry | undefined {
  const { files, presentingId } = sharedStore.get(localFileListAtom);
  const entry = files.find(({ name }) => isSameName(name, fileName));
  if (!entry) return undefined;
  const { id, file } = entry;
  return {
    name: file.name,
    size: file.size,
    modifiedAt: file.lastModified,
    isOnAir: id === presentingId,
    isUseless: false,
    adopt(picked) {
      if (id === presentingId) return;
      // The former one can't be read any more if its folder was renamed.
      filePositions.set(picked.file, filePositions.get(file) ?? 0);
      browserFileList.setFile(id, picked.file);
      // In the middle of a presentation it would go on air.
      const isWaiting =
        id === sharedStore.get(localFileListAtom).selectedId && !sharedStore.get(isPresentationUnderWayAtom);
      if (isWaiting || isNothingChosen()) selectBrowserFile(id);
    },
    replace: () => removeBrowserFile(id),
  };
}

/** Uploads the file instead: viewers then load it from storage, where a seek is exact however rare its key frames. */
export function bufferBrowserFile(id: string): Promise<void> {
  const entry = findFile(id);
  const isPresented = () => id === sharedStore.get(localFileListAtom).presentingId;
  if (!entry || isPresented()) return Promise.resolve();
  // Its removal would end a presentation that was started meanwhile.
  const makePlace = () => isPresented() || removeBrowserFile(id);
  const find = (name: string): ListedEntry | undefined => {
    const listed = findLocalFile(name, false);
    if (!listed) return undefined;
    const adopt = (picked: PickedFile) => {
      listed.adopt(picked);
      makePlace();
    };
    return { ...listed, adopt };
  };
  return sortPickedFiles([{ file: entry.file }], find, async () => {
    streamingStoreActions.setPerFileStreamMode(entry.name, StreamMode.DAM);
    // Also beside a live picture, for which the others wait.
    for (const { id: uploadId } of uploadQueue.addFilesToQueue([entry.file])) uploadQueue.press(uploadId);
    makePlace();
  });
}
