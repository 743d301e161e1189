import { useMemo } from "react";
import { damApi } from "../../api/damApi";
import { assetIdOf, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { normalizeName } from "../../lib/fileNames";
import { retryPress } from "../../lib/retry";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { uploadHistoryAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { askToReAddFile } from "../../streaming/store/streamNotices";
import { deselectDamFile, selectDamFile } from "../files/damFileSelection";
import { removeLocalFile } from "../files/storedLocalFiles";
import { showFileNotAdded } from "../files/useLocalFileSelect";
import { usePreparedLocalFilesSeed } from "../files/usePreparedLocalFilesSeed";
import type { ReadyItem } from "../rows/readyItem";
import { preparedFileToReadyItem } from "../rows/readyItems";
import type { ReadyList } from "../rows/readyList";
import { uploadRow } from "../rows/uploadRow";

const isLocal = ({ source }: { source: DamType }) => source === DamType.LOCAL;
const uploadRowsAtom = atom((get) =>
  get(uploadQueueAtom)
    .filter(isLocal)
    .map((item) => uploadRow(get, item)),
);
const findUpload = ({ id }: ReadyItem) =>
  sharedStore.get(uploadQueueAtom).find((item) => assetIdOf(item) === id);

/** Local files in the service's storage: the running uploads, then the finished ones. */
export function useUploadReadyList(): ReadyList {
  usePreparedLocalFilesSeed();
  const uploads = useAtomValue(uploadRowsAtom);
  const history = useAtomValue(uploadHistoryAtom);
  return useMemo(
    () => ({
      sources: ["local"],
      items: [
        ...uploads,
        // An entry without a key whose queue item is gone was never finished.
        ...history.filter((entry) => isLocal(entry) && entry.s3Key).map(preparedFileToReadyItem),
      ],
      select: ({ id, name, thumbnailUrl, drmProtected }) =>
        selectDamFile(DamType.LOCAL, { id, name, thumbnailUrl, drmProtected }),
      remove,
      retry,
    }),
    [uploads, history],
  );
}

function remove(row: ReadyItem): Promise<unknown> {
  const upload = findUpload(row);
  const isUnfinished = upload !== undefined && upload.status !== "completed";
  return isUnfinished
    ? uploadQueue.discardUpload(upload)
    : removeLocalFile({ s3Key: row.id, name: row.name });
}

function retry(row: ReadyItem): void {
  const entry = sharedStore
    .get(uploadHistoryAtom)
    .filter(({ id, name }) => id === row.id || normalizeName(name) === normalizeName(row.name))
    .find(({ file }) => file instanceof File);
  const { file, localFilePath } = entry ?? {};
  if (!(file instanceof File)) {
    askToReAddFile(row.name);
    return;
  }
  uploadAnew(row, file, localFilePath).catch((error: unknown) => {
    console.error("[useReadyToPresentItems] Failed to retry the upload:", error);
    showFileNotAdded(row.name);
  });
}

async function uploadAnew(row: ReadyItem, file: File, localFilePath?: string): Promise<void> {
  // The row stays until the service answers: that it was away is often why the upload has failed.
  await retryPress(() => damApi.checkFileExists(file.name));
  const failed = findUpload(row);
  // The first click of a double-click has done the rest.
  if (!failed) return;
  // Otherwise the file that is gone could still be presented, and the new upload would not select itself.
  deselectDamFile(DamType.LOCAL, row.id);
  // What the failed upload left at the service would make it refuse the name.
  if (await uploadQueue.discardUpload(failed)) await uploadQueue.addFilesToQueue([file], localFilePath);
}
