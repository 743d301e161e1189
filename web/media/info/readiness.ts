import type { UploadStatus } from "../../stores/uploadQueueState";
import { PrepareStatus } from "../../stores/vocabulary";

/** Shown in place of a file whose first segments are not uploaded yet. */
export const BUFFERING_TEXT = "Buffering in progress";

/** What was prepared for another buffer mode does not count in the current one. */
export function effectivePrepareStatus(
  status: PrepareStatus | null | undefined,
  mode: { isPreparedInCurrentMode: boolean; isPreparingInCurrentMode: boolean },
): PrepareStatus {
  const counts =
    (status === PrepareStatus.PREPARED && mode.isPreparedInCurrentMode) ||
    (status === PrepareStatus.PREPARING && mode.isPreparingInCurrentMode);
  return counts ? status : PrepareStatus.NOT_PREPARED;
}

/**
 * Whether a file that is known by its name alone is ready. Of two films with one name it takes the first, so whoever has
 * a key goes by that. @public
 */
export function fileReadinessByName(
  fileName: string,
  queueItems: readonly { fileName: string; status: UploadStatus; s3Key?: string }[],
  listedFiles: readonly { name: string; s3Key?: string }[],
  fallbackKey?: string,
): { isReady: boolean; s3Key: string | null } {
  const isNamed = (name: string) => name.toLowerCase() === fileName.toLowerCase();
  const item = queueItems.find((one) => isNamed(one.fileName));
  const file = listedFiles.find(({ name }) => isNamed(name));
  const s3Key = item?.s3Key || file?.s3Key || fallbackKey || null;
  const isReady = item ? item.status === "completed" || item.status === "processing" : s3Key !== null;
  return { isReady, s3Key };
}
