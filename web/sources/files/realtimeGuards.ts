import { assetIdOf, isSameStorageKey, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { fileReadinessByName } from "../../media/info/readiness";
import { CANCELS_BUFFERING_TEXT } from "../../policy/bufferModes";
import { confirmStopBuffering } from "../../policy/confirmStopBuffering";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { isReplaceableAtom } from "../../stores/presentation";
import { fileNameOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { currentUploadAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { hasEnded } from "../../stores/uploadRules";
import { StreamMode } from "../../stores/vocabulary";
import { effectiveStreamModeAtom, filePathsAtom } from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";

/** Whether starting the selected source would send it in real time, in competition with an upload. */
export function shouldGuardRealtimeStart(): boolean {
  if (sharedStore.get(effectiveStreamModeAtom) !== StreamMode.WebRTC) return false;
  const name = fileNameOf(sharedStore.get(selectedSourceAtom));
  return !name || !fileReadinessByName(name, sharedStore.get(uploadQueueAtom), []).isReady;
}

/** Ends an upload. Its file goes out in real time from now on, if the engine can open it. */
function cancelBuffering(item: UploadQueueItem): void {
  void uploadQueue.discardUpload(item);
  const { source, fileName, file, fileSize, duration, thumbnailUrl } = item;
  streamingStoreActions.setPerFileStreamMode(fileName, StreamMode.WebRTC);
  const localFilePath = sharedStore.get(filePathsAtom).get(fileName) ?? item.localFilePath;
  if (!localFilePath) return;
  streamingStoreActions.setFilePath(fileName, localFilePath);
  const facts = { file, fileSize, duration, thumbnailUrl, localFilePath };
  uploadQueue.addToQueue({ source, fileName, ...facts, uploadDeferred: true });
}

/**
 * Runs `proceed`; while something is being uploaded, only after the presenter has agreed to cancel that. The other uploads
 * wait by themselves.
 */
export async function guardStartRealtime(
  proceed: () => Promise<unknown>,
  onCancel?: () => void,
): Promise<void> {
  if (!sharedStore.get(currentUploadAtom)) {
    await proceed();
    return;
  }
  confirmStopBuffering(CANCELS_BUFFERING_TEXT, {
    onCancel,
    async onConfirm() {
      // Read now: an upload may have finished while the dialog was open.
      const id = sharedStore.get(currentUploadAtom)?.id ?? "";
      const cancelUnlessPresented = () => {
        const item = uploadQueue.getItemById(id);
        if (!item || hasEnded(item)) return;
        if (!isSameStorageKey(sharedStore.get(activeDamAssetIdAtom), assetIdOf(item))) cancelBuffering(item);
      };
      cancelUnlessPresented();
      await proceed();
      // The removal of the file that the room was showing would have ended the presentation.
      cancelUnlessPresented();
    },
  });
}

/** While something is presented, another source goes on the air as soon as it is selected. */
export const guardRealtimeSwitch = (select: () => Promise<unknown>): Promise<unknown> =>
  sharedStore.get(isReplaceableAtom) ? guardStartRealtime(select) : select();
