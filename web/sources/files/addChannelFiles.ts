import { addMediaPackageFiles, removeMediaPackageItem } from "../../ingest/channel/queue/mediaPackageQueue";
import {
  countUsedMediaPackageSlots,
  getMediaPackageQueue,
  mediaPackageChannelCountAtom,
} from "../../ingest/channel/queue/mediaPackageState";
import { isSameName } from "../../lib/fileNames";
import { isFileOnAirAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT, type UploadFile } from "../../stores/uploadQueueState";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { deselectFormer, showFileNotAdded } from "./pickedFile";

/** A former cut whose channel could be given back. */
function findFormer(file: File) {
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  return getMediaPackageQueue().find(
    ({ name, status, id, channelId = id }) =>
      status !== "removing" && isSameName(name, file.name) && !isOnAir(channelId),
  );
}

/**
 * Each film takes a channel. A former cut gives up its own only if no other one is free, after a question. `next` is selected
 * in place of its former cut.
 */
export function addChannelFiles(files: readonly File[], next?: UploadFile): void {
  const count = sharedStore.get(mediaPackageChannelCountAtom);
  const free = MEDIA_PACKAGE_FILE_LIMIT - countUsedMediaPackageSlots(getMediaPackageQueue(), count);
  const surplus = files.length - Math.max(0, free);
  const replacing = surplus > 0 ? files.filter(findFormer).slice(-surplus) : [];
  const others = files.filter((file) => !replacing.includes(file));
  if (next && others.some((file) => file === next)) deselectFormer();
  // They are listed at once, and the question doesn't wait for their channels.
  if (others.length > 0) void addMediaPackageFiles(others, next);
  if (replacing.length === 0) return;
  const names = replacing.map(({ name }) => name).join(", ");
  dialogs.open(DialogKind.Confirm, {
    title: `Replace ${names}?`,
    body: `All ${MEDIA_PACKAGE_FILE_LIMIT} places are taken. The new cut would take that of the former one.`,
    confirmLabel: "Replace",
    async onConfirm() {
      const former = new Set(replacing.map((file) => findFormer(file)?.id ?? ""));
      const removed = await Promise.all([...former].filter(Boolean).map(removeMediaPackageItem));
      if (removed.includes(undefined)) showFileNotAdded(names);
      else void addMediaPackageFiles(replacing);
    },
  });
}
