import { isSameStorageKey } from "../../ingest/upload/queue/uploadQueue";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../stores/activityState";
import { localFileListAtom } from "../../stores/browserFileList";
import { sharedStore } from "../../stores/sharedStore";
import { isLiveAtom } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";

/**
 * Ends the presentation of a stored file that is about to be removed, and its selection. A new file is selected by
 * itself, also beside a screen or a browser's file: that one goes on, with its watermark.
 */
export async function withdrawFile(id: string): Promise<void> {
  const selectedId = sharedStore.get(selectedSourceAtom)?.damFile?.assetId;
  const activeId = sharedStore.get(activeDamAssetIdAtom);
  const isFileLive = activeId !== null || sharedStore.get(meetingDamAssetIdAtom) !== null;
  const isOtherChosen = sharedStore.get(isLiveAtom) || sharedStore.get(localFileListAtom).selectedId !== null;
  if (isOtherChosen && !isFileLive) {
    if (isSameStorageKey(selectedId, id)) streamingStoreActions.setSelectedSource(null);
  } else if (selectedId === id || activeId === id) {
    await streaming.clearSource();
  }
}
