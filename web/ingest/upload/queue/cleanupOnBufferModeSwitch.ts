import { isSameStorageKey } from "../../../lib/fileNames";
import type { FileBufferMode } from "../../../policy/bufferModes";
import { onDeliveryChange } from "../../../policy/changeDelivery";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { browserFileList } from "../../../stores/browserFileList";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { hasEnded } from "../../../stores/uploadRules";
import { DamType } from "../../../stores/vocabulary";
import { streaming } from "../../../streaming/streaming";
import { removeUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { uploadQueue } from "./uploadQueue";

/** Cleans up when the presenter has chosen another file buffer mode. Returns the unsubscribe function. */
export const followDeliveryChanges = (): (() => void) =>
  onDeliveryChange(({ from, to, endsUploads }) => {
    if (from !== to || endsUploads) cleanupOnBufferModeSwitch(from, to);
  });

/** Drops the work that was under way for the former mode. The processor then stops its engine and FFmpeg. */
export function cleanupOnBufferModeSwitch(from: FileBufferMode, to: FileBufferMode): void {
  // After a reload the saved mode can arrive later than the presentation that is resumed.
  const presented = sharedStore.get(activeDamAssetIdAtom);
  const changesStorage = (from === "mediapackage") !== (to === "mediapackage");
  // Those that wait would still be stored in their turn.
  const isDropped = (item: UploadQueueItem) =>
    item.source === DamType.LOCAL &&
    !item.uploadDeferred &&
    !hasEnded(item) &&
    !isSameStorageKey(presented, item.id);
  const dropped = to === "s3" ? [] : sharedStore.get(uploadQueueAtom).filter(isDropped);
  void streaming.withdraw(({ damFile }) => {
    if (!damFile || damFile.assetId === presented) return false;
    return changesStorage || dropped.some((item) => isSameStorageKey(damFile.assetId, item.id));
  });
  for (const item of dropped) void uploadQueue.discardUpload(item);
  removeUnfinishedChannels(presented);

  // The mode lists no file that the browser plays, and Start would still present the one that was selected.
  if (to === "mediapackage") browserFileList.select(null);
}
