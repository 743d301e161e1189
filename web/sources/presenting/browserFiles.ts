import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { noteAudioTracks } from "../../media/audioTracks";
import { seekableFile } from "../../media/chunks/seekableFile";
import { measureFileKeyframeGap } from "../../media/container/keyframeGap";
import { extractPoster } from "../../media/thumbnails/poster";
import { filePositions } from "../../publishing/filePlayer/filePositions";
import { isAudioDecodable } from "../../publishing/filePlayer/isAudioDecodable";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { type BrowserFile, browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { isPickLiveAtom, isReplaceableAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { noteViewerLoss } from "../../stores/viewerLosses";
import { streaming } from "../../streaming/streaming";
import { type ListedEntry, listLocalFiles, placePickedFiles } from "../files/pickedFile";
import { cancelCapture, presentInstead } from "./presenting";

/*
 * Files of this computer that the browser plays into the room in real time. The lists of stored files have their
 * own ways to select and remove.
 */

const findFile = (id: string) => sharedStore.get(localFileListAtom).files.find((one) => one.id === id);

export function addBrowserFiles(files: readonly File[]): void {
  for (const entry of browserFileList.addFiles(files)) void describeFile(entry);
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
  const goesLive = sharedStore.get(isPickLiveAtom);
  streaming.releaseOthers("browser");
  browserFileList.select(id);
  if (!isLive) void webPublisherController.prepareFile(entry.file);
  if (!goesLive) return;
  mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
  void presentInstead("browser");
}

export function removeBrowserFile(id: string): void {
  const { selectedId, presentingId } = sharedStore.get(localFileListAtom);
  if (id === presentingId) void webPublisherController.stop();
  // Something else may be live.
  else if (id === selectedId) cancelCapture("browser");
  browserFileList.remove(id);
}

/** The files that the browser plays, for the picker. */
export function listBrowserFiles(): ListedEntry[] {
  const { files, presentingId } = sharedStore.get(localFileListAtom);
  return files.map(({ id, file }) => ({
    ...{ id, name: file.name, size: file.size, modifiedAt: file.lastModified, file },
    isOnAir: id === presentingId,
    needsNothing: true,
    adopt({ file: picked }) {
      if (id === presentingId || !(picked instanceof File)) return;
      // The former one can't be read any more if its folder was renamed.
      filePositions.set(picked, filePositions.get(file) ?? 0);
      browserFileList.setFile(id, picked);
    },
    select: () => selectBrowserFile(id),
    drop: () => removeBrowserFile(id),
  }));
}

/** Uploads the file instead: viewers then load it from storage, where a seek is exact however rare its key frames. */
export async function bufferBrowserFile(id: string): Promise<void> {
  const entry = findFile(id);
  const isPresented = () => id === sharedStore.get(localFileListAtom).presentingId;
  if (!entry || isPresented()) return;
  await placePickedFiles([{ file: entry.file }], listLocalFiles, () => {
    // Also beside a live picture, for which the others wait.
    for (const { id: uploadId } of uploadQueue.addFilesToQueue([entry.file])) uploadQueue.press(uploadId);
  });
  // Its removal would end a presentation that was started meanwhile.
  if (!isPresented()) removeBrowserFile(id);
}
