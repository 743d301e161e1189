import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { isRealTimeFile, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { hasEnded } from "../../stores/uploadRules";
import { StreamMode } from "../../stores/vocabulary";
import { effectiveStreamModeOf, type StreamingStore } from "../../streaming/store/streamingState";
import { onSwitchToRealTime } from "../../streaming/switchMode";
import { DialogKind, dialogs } from "../../ui/dialogs";

/*
 * While a film goes out in real time, other uploads wait by themselves. Only its own one has no use any more, and ends.
 */

const uploadsOf = ({ get }: StreamingStore, source: SelectedSource | null) =>
  get(uploadQueueAtom).filter(
    (item) => !item.uploadDeferred && !hasEnded(item) && isRealTimeFile(source, item.localFilePath),
  );

/** Whether the film would go out in real time, though it is to be uploaded and viewers can't load it yet. */
export function shouldGuardRealtimeStart(
  store: StreamingStore,
  source = store.get(selectedSourceAtom),
): boolean {
  if (effectiveStreamModeOf(store.get, source) !== StreamMode.WebRTC) return false;
  return uploadsOf(store, source).some(({ status }) => status !== "processing");
}

/** The film stays in the list, for real time. */
function cancelBuffering(items: readonly UploadQueueItem[]): void {
  for (const item of items) {
    void uploadQueue.discardUpload(item);
    const { source, fileName, file, fileSize, duration, thumbnailUrl, localFilePath } = item;
    const facts = { file, fileSize, duration, thumbnailUrl, localFilePath };
    uploadQueue.addToQueue({ source, fileName, ...facts, uploadDeferred: true });
  }
}

/** Runs `proceed`; while the film is being uploaded, only after the presenter has agreed to cancel that. */
async function guardStartRealtime(
  proceed: () => unknown,
  onCancel?: () => void,
  film = sharedStore.get(selectedSourceAtom),
): Promise<void> {
  if (uploadsOf(sharedStore, film).length === 0) {
    await proceed();
    return;
  }
  dialogs.open(DialogKind.Confirm, {
    title: "Stop buffering?",
    body: "This will cancel the file buffering in progress. Continue?",
    confirmLabel: "Continue",
    variant: "destructive",
    onCancel,
    async onConfirm() {
      // Read now: it may be complete by then.
      cancelBuffering(uploadsOf(sharedStore, film));
      await proceed();
    },
  });
}

const guards = { guardStartRealtime, cancelBuffering };
/** @public */
export const useRealtimeGuards = (): typeof guards => guards;

onSwitchToRealTime(async (film) => {
  if (!shouldGuardRealtimeStart(sharedStore, film)) return true;
  return new Promise((resolve) => {
    void guardStartRealtime(
      () => resolve(true),
      () => resolve(false),
      film,
    );
  });
});
