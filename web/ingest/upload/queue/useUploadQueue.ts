import { useAtomValue } from "../../../stores/sharedStore";
import {
  activeUploadsAtom,
  completedUploadsAtom,
  currentUploadAtom,
  hasActiveUploadAtom,
  pendingUploadCountAtom,
  queuedUploadsAtom,
  uploadHistoryAtom,
  uploadQueueAtom,
} from "../../../stores/uploadQueueState";
import { uploadQueue } from "./uploadQueue";

/** Re-renders with every progress step. A component that only acts on the queue imports `uploadQueue`. */
export function useUploadQueue() {
  return {
    queue: useAtomValue(uploadQueueAtom),
    activeQueue: useAtomValue(activeUploadsAtom),
    currentUpload: useAtomValue(currentUploadAtom),
    queuedItems: useAtomValue(queuedUploadsAtom),
    completedItems: useAtomValue(completedUploadsAtom),
    isProcessing: useAtomValue(hasActiveUploadAtom),
    activeCount: useAtomValue(pendingUploadCountAtom),
    fileUploadFiles: useAtomValue(uploadHistoryAtom),
    ...uploadQueue,
  };
}
