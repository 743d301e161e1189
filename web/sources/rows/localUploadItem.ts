import { folderOf, isSameStorageKey } from "../../lib/fileNames";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { filmPosition, presentedFilmAtom } from "../../playback/publisher/presentedFilm";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { findStoredFilm } from "../../stores/localFiles";
import { atom, type Getter } from "../../stores/sharedStore";
import {
  currentUploadAtom,
  isSendingAtom,
  LOCAL_FILE_TTL_MS,
  type UploadQueueItem,
  uploadOutageAtom,
} from "../../stores/uploadQueueState";
import { isOutrun, uploadTexts } from "../../stores/uploadRules";
import type { ReadyItem } from "./readyItem";
import { uploadToReadyItem } from "./readyItems";

const isFilmOutrunAtom = atom((get) => {
  const upload = get(currentUploadAtom);
  if (!upload || !isSameStorageKey(get(activeDamAssetIdAtom), upload.id)) return false;
  return isOutrun(upload, filmPosition(get(presentedFilmAtom)));
});

/** The row of a file that this page uploads, or has uploaded. A file can be chosen before viewers can load it. */
export function localUploadItem(get: Getter, item: UploadQueueItem): ReadyItem {
  const isCurrent = get(currentUploadAtom)?.id === item.id;
  const hasEnded = item.status === "completed" || item.status === "failed";
  const { uploadedAt } = findStoredFilm(get, item.id) ?? {};
  const isBegun = isCurrent && item.status === "queued";
  const row = uploadToReadyItem(isBegun ? { ...item, status: "uploading" } : item);
  return {
    ...row,
    duration: item.duration,
    status: item.status === "processing" ? "ready" : row.status,
    selectable: item.status !== "failed",
    addedAt: item.addedAt,
    modifiedAt: item.file?.lastModified,
    folder: folderOf(item.localFilePath),
    newerExport: item.status === "completed" && item.isUnreadable ? "likely" : undefined,
    expiresAt: uploadedAt && uploadedAt + LOCAL_FILE_TTL_MS,
    facts: hasEnded
      ? undefined
      : uploadTexts(item, {
          isDesktop: getDesktopBridge() !== undefined,
          isSending: get(isSendingAtom),
          isCurrent,
          outage: get(uploadOutageAtom),
          isOutrun: isCurrent && get(isFilmOutrunAtom),
        }),
  };
}
