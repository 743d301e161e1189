import { assetIdOf, isSameStorageKey, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { fileReadinessByName } from "../../media/info/readiness";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { activeUploadsAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { StreamMode } from "../../stores/vocabulary";
import { fileNameOf, selectedSourceAtom } from "../../streaming/store/selectedSource";
import { effectiveStreamModeAtom } from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { DialogKind, dialogs } from "../../ui/dialogs";

/** Whether starting the selected source would send it in real time, in competition with an upload. */
export function shouldGuardRealtimeStart(): boolean {
  if (sharedStore.get(effectiveStreamModeAtom) !== StreamMode.WebRTC) return false;
  const name = fileNameOf(sharedStore.get(selectedSourceAtom));
  return !name || !fileReadinessByName(name, sharedStore.get(uploadQueueAtom), []).isReady;
}

/** Ends these uploads. Their files go out in real time from now on. */
export function cancelBuffering(items: readonly UploadQueueItem[]): void {
  for (const item of items) {
    void uploadQueue.discardUpload(item);
    streamingStoreActions.setPerFileStreamMode(item.fileName, StreamMode.WebRTC);
  }
}

/** Runs `proceed`; while something is being uploaded, only after the presenter has agreed to cancel that. */
export async function guardStartRealtime(
  proceed: () => Promise<unknown>,
  onCancel?: () => void,
): Promise<void> {
  if (sharedStore.get(activeUploadsAtom).length === 0) {
    await proceed();
    return;
  }
  dialogs.open(DialogKind.Confirm, {
    title: "Stop buffering?",
    body: "This will cancel the file buffering in progress. Continue?",
    confirmLabel: "Continue",
    onCancel,
    async onConfirm() {
      // Read at each use: an upload may have finished while the dialog was open.
      const cancelAllButPresented = () =>
        cancelBuffering(
          sharedStore
            .get(activeUploadsAtom)
            .filter((item) => !isSameStorageKey(sharedStore.get(activeDamAssetIdAtom), assetIdOf(item))),
        );
      cancelAllButPresented();
      await proceed();
      // The file that the room was showing goes last: its removal would have ended the presentation.
      cancelAllButPresented();
    },
  });
}
