import { isSameName } from "../../lib/fileNames";
import type { FileUploadEntry, UploadQueueItem } from "../../stores/uploadQueueState";
import { DamType, PrepareStatus } from "../../stores/vocabulary";

/** Shown in place of a file whose first segments are not uploaded yet. */
export const BUFFERING_TEXT = "Buffering in progress";

/** Whether a local file, known only by its name, can be presented from storage. An upload in the queue decides. */
export function fileReadinessByName(
  fileName: string,
  queue: readonly Pick<UploadQueueItem, "id" | "fileName" | "source" | "status">[],
  listedFiles: readonly Pick<FileUploadEntry, "name" | "source" | "s3Key">[],
  fallbackKey?: string | null,
): { isReady: boolean; s3Key: string | null } {
  const matches = (name: string, source: DamType) => source === DamType.LOCAL && isSameName(name, fileName);
  const item = queue.find((queued) => matches(queued.fileName, queued.source));
  // What is listed under its name can be another cut.
  if (item)
    return {
      isReady: item.status === "completed" || item.status === "processing",
      s3Key: item.id,
    };
  const s3Key = listedFiles.find(({ name, source }) => matches(name, source))?.s3Key ?? fallbackKey ?? null;
  return { isReady: Boolean(s3Key), s3Key };
}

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
