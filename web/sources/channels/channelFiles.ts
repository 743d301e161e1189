import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  addMediaPackageFiles,
  markMediaPackageItemRemoving,
  removeMediaPackageItem,
} from "../../ingest/channel/queue/mediaPackageQueue";
import {
  countUsedMediaPackageSlots,
  getMediaPackageQueue,
  mediaPackageChannelCountAtom,
  updateMediaPackageItem,
} from "../../ingest/channel/queue/mediaPackageState";
import { withdrawFile } from "../../ingest/upload/queue/withdrawFile";
import { isReadable } from "../../media/container/sourceFile";
import { isChannelModeAtom } from "../../policy/bufferState";
import { isFileOnAirAtom, isReplaceableAtom } from "../../stores/presentation";
import { atom, sharedStore } from "../../stores/sharedStore";
import {
  currentChannelAtom,
  isSendingAtom,
  MEDIA_PACKAGE_FILE_LIMIT,
  type MediaPackageItem,
  mediaPackageQueueAtom,
} from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { isFileWithKey, isSourceInUse } from "../../streaming/sources";
import { askToReAddFile } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { askToRemove } from "../files/confirmRemoval";
import { selectDamFile } from "../files/damFileSelection";
import type { ReadyItem } from "../rows/readyItem";
import type { MediaPackageRowContext } from "../rows/readyItems";

export const usedChannelSlotsAtom = atom((get) =>
  countUsedMediaPackageSlots(get(mediaPackageQueueAtom), get(mediaPackageChannelCountAtom)),
);

/** No further file fits. */
export const isAtChannelLimitAtom = atom(
  (get) => get(isChannelModeAtom) && get(usedChannelSlotsAtom) >= MEDIA_PACKAGE_FILE_LIMIT,
);

export const mediaPackageRowContextAtom = atom(
  (get): MediaPackageRowContext => ({
    currentId: get(currentChannelAtom),
    isSending: get(isSendingAtom),
  }),
);

const holdsRow = ({ id, channelId }: MediaPackageItem, rowId: string) => (channelId ?? id) === rowId;

export const findChannelItem = (rowId: string) =>
  getMediaPackageQueue().find((item) => holdsRow(item, rowId));

/** Selects the file; a live presentation moves to it, unless viewers can't load it yet: then it is only buffered now. */
export async function selectChannelFile(row: ReadyItem): Promise<void> {
  const { id, name, thumbnailUrl, sourceDamType, sourceAssetId } = row;
  const item = findChannelItem(id);
  if (item) updateMediaPackageItem(item.id, { pressedAt: Date.now() });
  const isPlayable = row.status === "ready" || row.hasEnoughSegments;
  if (!isPlayable && sharedStore.get(isReplaceableAtom)) return;
  const { duration } = item ?? {};
  await selectDamFile(
    DamType.MEDIAPACKAGE,
    { id, name, thumbnailUrl, duration },
    sourceDamType && { sourceDamType, sourceAssetId },
  );
}

/** Removes the file; what is buffered only after a question, as its channel keeps nothing. */
export async function removeChannelFile({ id, name, status, bufferingPercent }: ReadyItem): Promise<void> {
  const remove = () => giveChannelBack(id);
  const isOnAir = sharedStore.get(isFileOnAirAtom)(id);
  if (isOnAir || status === "ready" || (status === "buffering" && bufferingPercent))
    askToRemove(isOnAir ? `Viewers see ${name}. Remove it?` : `Remove ${name}?`, "buffer", remove);
  else await remove();
}

/** Takes the file from the room first, if it is shown. */
async function giveChannelBack(rowId: string): Promise<void> {
  const item = findChannelItem(rowId);
  if (!item || markMediaPackageItemRemoving(item.id) === null) return;
  mixpanelService.track(MixpanelEvent.DesktopMediaPackageRemoveFile, {
    channelId: item.channelId,
    fileName: item.name,
  });
  // Viewers hear of the end before their segments vanish.
  await withdrawFile(rowId);
  if (await removeMediaPackageItem(item.id)) return;
  console.error("[useReadyToPresentItems] Failed to remove MediaPackage item:", item.id);
  toast.error("Failed to remove file", "It is in your list again. Please try once more.");
}

/** Buffers a failed file again. Its old entry goes first: it would make the file a duplicate. */
export async function retryChannelFile(row: ReadyItem): Promise<void> {
  const item = findChannelItem(row.id);
  // Firefox goes on reading a file that was changed since, and a drive may be back.
  if (!item?.file || item.isChanged || !(await isReadable(item.file))) {
    askToReAddFile(row.name);
    return;
  }
  // Pressed again while the drive was starting: the first press has begun.
  if (!getMediaPackageQueue().some(({ id, status }) => id === item.id && status === "error")) return;
  // The text watermark stays for the new try.
  if (item.channelId) await streaming.withdraw(isFileWithKey(item.channelId));
  if (await removeMediaPackageItem(item.id)) return void (await addMediaPackageFiles([item.file]));
  console.error("[useReadyToPresentItems] Failed to drop errored MP item:", item.id);
  toast.error(`Couldn't add "${item.name}"`, "Check your connection and try again.");
}

/** Withdraws what was to be buffered without protection, once that is asked for. What is presented stays. */
export function removeUnprotectedChannelWork(): void {
  const isInUse = (channelId: string) => isSourceInUse(isFileWithKey(channelId));
  const isUnprotected = ({ status, channelId }: MediaPackageItem) =>
    (status === "claiming" || status === "queued" || status === "ingesting") &&
    !(channelId && (isDrmMediaPackageAsset(channelId) || isInUse(channelId)));
  for (const { id } of getMediaPackageQueue().filter(isUnprotected)) {
    removeMediaPackageItem(id).catch((error: unknown) =>
      console.warn("[drm-guard] failed to remove buffering item:", error),
    );
  }
}
