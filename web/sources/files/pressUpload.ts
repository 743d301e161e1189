import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { isReplaceableAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";

/**
 * For a press on a file's row: its upload goes first from now on. Returns whether the press also selects the file. While
 * something is live, a file that viewers can't load yet is only uploaded: it would go on air minutes later by itself.
 */
export function pressUpload(assetId: string): boolean {
  const item = sharedStore.get(uploadQueueAtom).find((one) => one.id === assetId);
  if (!item) return true;
  uploadQueue.press(item.id);
  return item.status !== "queued" || !sharedStore.get(isReplaceableAtom);
}
