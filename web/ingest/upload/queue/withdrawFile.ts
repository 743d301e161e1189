import { baseFileName } from "../../../lib/fileNames";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { localFileListAtom } from "../../../stores/browserFileList";
import { sharedStore } from "../../../stores/sharedStore";
import { SourceType } from "../../../stores/vocabulary";
import { isLiveAtom } from "../../../streaming/store/liveState";
import { selectedSourceAtom } from "../../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { streaming } from "../../../streaming/streaming";
import { isSameStorageKey } from "./uploadQueue";

/**
 * Ends the presentation of a stored file that is removed, and its selection. A new file is selected by itself, also
 * beside a screen or a browser's file: that one goes on, with its watermark.
 */
export async function withdrawFile(id: string): Promise<void> {
  const selected = sharedStore.get(selectedSourceAtom);
  const activeId = sharedStore.get(activeDamAssetIdAtom);
  const isFileLive = activeId !== null || sharedStore.get(meetingDamAssetIdAtom) !== null;
  const isOtherChosen = sharedStore.get(isLiveAtom) || sharedStore.get(localFileListAtom).selectedId !== null;
  const isSelected = isSameStorageKey(selected?.damFile?.assetId, id);
  const filePath = selected?.type === SourceType.File ? selected.filePath : undefined;
  if (isOtherChosen && !isFileLive) {
    if (isSelected) streamingStoreActions.setSelectedSource(null);
  } else if (isSelected || [activeId, baseFileName(filePath)].some((key) => isSameStorageKey(key, id))) {
    await streaming.resetStreaming();
  }
}
