import { baseFileName } from "../../../lib/fileNames";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { localFileListAtom } from "../../../stores/browserFileList";
import { sharedStore } from "../../../stores/sharedStore";
import { SourceType } from "../../../stores/vocabulary";
import { isLiveAtom } from "../../../streaming/store/liveState";
import { selectedSourceAtom } from "../../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { streaming } from "../../../streaming/streaming";

/**
 * Ends the presentation of a stored file that is removed, and its selection. A new file is selected by itself, also
 * beside a screen or a browser's file: that one goes on, with its watermark.
 */
export async function withdrawFile(id: string): Promise<void> {
  // The service may name a file with its folder.
  const isFile = (key: string | null | undefined) => Boolean(key) && baseFileName(key) === baseFileName(id);
  const selected = sharedStore.get(selectedSourceAtom);
  const activeId = sharedStore.get(activeDamAssetIdAtom);
  const isFileLive = activeId !== null || sharedStore.get(meetingDamAssetIdAtom) !== null;
  const isOtherChosen = sharedStore.get(isLiveAtom) || sharedStore.get(localFileListAtom).selectedId !== null;
  const isPlayingFromDisk = selected?.type === SourceType.File;
  if (isOtherChosen && !isFileLive) {
    if (isFile(selected?.damFile?.assetId)) streamingStoreActions.setSelectedSource(null);
  } else if (isFile(activeId) || isFile(isPlayingFromDisk ? selected.filePath : selected?.damFile?.assetId)) {
    await streaming.resetStreaming();
  }
}
