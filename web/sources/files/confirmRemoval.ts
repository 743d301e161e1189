import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import type { UploadQueueItem } from "../../stores/uploadQueueState";
import { DialogKind, dialogs } from "../../ui/dialogs";

/** Removes an upload; one that has begun only after a question, as its file would have to be sent again. */
export function confirmRemoval(item: UploadQueueItem, remove: (item: UploadQueueItem) => unknown): void {
  const { id, progress, status } = item;
  if (progress === 0 || status === "failed") {
    remove(item);
    return;
  }
  dialogs.open(DialogKind.Confirm, {
    title: `${progress} % is uploaded. Remove it?`,
    body: "To present this file later, you would have to upload it again.",
    confirmLabel: "Remove",
    variant: "destructive",
    onConfirm: async () => void remove(uploadQueue.getItemById(id) ?? item),
  });
}
