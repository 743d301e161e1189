import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import type { UploadQueueItem } from "../../stores/uploadQueueState";
import { DialogKind, dialogs } from "../../ui/dialogs";

/** Asks before a removal that deletes at once what took long to make. */
export function askToRemove(
  title: string,
  work: "upload" | "buffer" | "prepare",
  onConfirm: () => Promise<void>,
): void {
  dialogs.open(DialogKind.Confirm, {
    title,
    body: `To present this file later, you would have to ${work} it again.`,
    confirmLabel: "Remove",
    variant: "destructive",
    onConfirm,
  });
}

/** Removes an upload; one that has begun only after a question, as its file would have to be sent again. */
export function confirmRemoval(item: UploadQueueItem, remove: (item: UploadQueueItem) => unknown): void {
  const { id, progress, status } = item;
  if (progress === 0 || status === "failed") remove(item);
  else
    askToRemove(`${progress} % is uploaded. Remove it?`, "upload", async () => {
      remove(uploadQueue.getItemById(id) ?? item);
    });
}
