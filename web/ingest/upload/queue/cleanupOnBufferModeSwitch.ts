import type { FileBufferMode } from "../../../policy/bufferModes";
import { fileBufferModeAtom } from "../../../policy/bufferState";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import { activeUploadsAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { selectedSourceAtom } from "../../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { removeUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { assetIdOf, isSameStorageKey, uploadQueue } from "./uploadQueue";

/** Cleans up at every change of the file buffer mode. Returns the unsubscribe function. */
export function followBufferMode(): () => void {
  let last = sharedStore.get(fileBufferModeAtom);
  return sharedStore.sub(fileBufferModeAtom, () => {
    const former = last;
    last = sharedStore.get(fileBufferModeAtom);
    cleanupOnBufferModeSwitch(former, last);
  });
}

/** Drops the work that was under way for the former mode. The processor then stops its engine and FFmpeg. */
export function cleanupOnBufferModeSwitch(from: FileBufferMode, to: FileBufferMode): void {
  // After a reload the saved mode can arrive later than the presentation that is resumed.
  const presented = sharedStore.get(activeDamAssetIdAtom);
  const uploads = sharedStore
    .get(activeUploadsAtom)
    .filter((item) => item.source === DamType.LOCAL && !isSameStorageKey(presented, assetIdOf(item)));
  for (const item of uploads) {
    streamingStoreActions.removePerFileStreamMode(item.fileName);
    streamingStoreActions.removeFilePath(item.fileName);
    void uploadQueue.discardUpload(item);
  }
  removeUnfinishedChannels(presented);

  const selected = sharedStore.get(selectedSourceAtom)?.damFile?.assetId;
  const changesStorage = (from === "mediapackage") !== (to === "mediapackage");
  const isDropped = uploads.some((item) => isSameStorageKey(selected, assetIdOf(item)));
  if (selected && selected !== presented && (changesStorage || isDropped)) {
    streamingStoreActions.setSelectedSource(null);
  }
}
