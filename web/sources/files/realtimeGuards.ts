import { assetIdOf, isSameStorageKey, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { CANCELS_BUFFERING_TEXT } from "../../policy/bufferModes";
import { confirmStopBuffering } from "../../policy/confirmStopBuffering";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { isReplaceableAtom } from "../../stores/presentation";
import { pipelineOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { currentUploadAtom, type UploadQueueItem } from "../../stores/uploadQueueState";
import { hasEnded } from "../../stores/uploadRules";

/** Whether the selected source would be sent in real time, in competition with an upload. */
export function shouldGuardRealtimeStart(): boolean {
  const source = sharedStore.get(selectedSourceAtom);
  return source !== null && pipelineOf(source) === "engine";
}

/** Ends an upload. Its file goes out in real time from now on, if the engine can open it. */
function cancelBuffering(item: UploadQueueItem): void {
  void uploadQueue.discardUpload(item);
  const { source, fileName, file, fileSize, duration, thumbnailUrl, localFilePath, addedAt } = item;
  if (!localFilePath) return;
  const facts = { file, fileSize, duration, thumbnailUrl, localFilePath, addedAt };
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
