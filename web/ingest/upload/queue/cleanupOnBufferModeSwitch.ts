import { damApi } from "../../../api/damApi";
import type { FileBufferMode } from "../../../policy/bufferModes";
import { onDeliveryChange } from "../../../policy/changeDelivery";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { browserFileList } from "../../../stores/browserFileList";
import { presentedSourceAtom } from "../../../stores/presentation";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { hasEnded } from "../../../stores/uploadRules";
import { DamType } from "../../../stores/vocabulary";
import { streaming } from "../../../streaming/streaming";
import { removeUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { adjustMediaPackageChannelCount } from "../../channel/queue/mediaPackageState";
import { isSameStorageKey, isUnderWay, uploadQueue } from "./uploadQueue";

/** Cleans up when the presenter has chosen another file buffer mode. Returns the unsubscribe function. */
export const followDeliveryChanges = (): (() => void) =>
  onDeliveryChange(({ from, to, endsUploads }) => {
    if (from !== to || endsUploads) cleanupOnBufferModeSwitch(from, to);
  });

/** Drops the work that was under way for the former mode. The processor then stops its engine and FFmpeg. */
export function cleanupOnBufferModeSwitch(from: FileBufferMode, to: FileBufferMode): void {
  // After a reload the saved mode can arrive later than the presentation that is resumed.
  const presented = sharedStore.get(activeDamAssetIdAtom);
  // A cloud file in a channel is presented by the channel's id.
  const presentedOrigin = sharedStore.get(presentedSourceAtom)?.damFile?.sourceAssetId;
  const isPresented = (item: UploadQueueItem) =>
    [presented, presentedOrigin].some((id) => isSameStorageKey(id, item.id));
  const changesStorage = (from === "mediapackage") !== (to === "mediapackage");
  const isAffected = (item: UploadQueueItem) =>
    item.source === DamType.LOCAL
      ? // Those that wait would still be stored in their turn.
        to !== "s3" && !item.uploadDeferred && !hasEnded(item)
      : // The service prepares cloud files alike for all modes but channels.
        changesStorage && isUnderWay(item);
  const dropped = sharedStore.get(uploadQueueAtom).filter((item) => isAffected(item) && !isPresented(item));
  const uploads = dropped.filter(({ source }) => source === DamType.LOCAL);
  void streaming.withdraw(({ damFile }) => {
    if (!damFile || damFile.assetId === presented) return false;
    return changesStorage || dropped.some((item) => isSameStorageKey(damFile.assetId, item.id));
  });
  for (const item of dropped) if (item.source !== DamType.LOCAL) cancelPreparation(item);
  for (const item of uploads) void uploadQueue.discardUpload(item);
  removeUnfinishedChannels(presented);

  // The mode lists no file that the browser plays, and Start would still present the one that was selected.
  if (to === "mediapackage") browserFileList.select(null);
}

/** A cloud file that the service is preparing for the former mode. */
function cancelPreparation({ id, source, useMediaPackage }: UploadQueueItem): void {
  uploadQueue.removeFromQueue(id);
  if (useMediaPackage) adjustMediaPackageChannelCount(-1);
  damApi
    .deleteDamCache(source, id, useMediaPackage ? "mediapackage" : "s3")
    .catch((error: unknown) => console.warn("[UploadQueue] deleteDamCache failed:", error));
}
