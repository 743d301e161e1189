import { useMemo } from "react";
import { assetIdOf, uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { withdrawFile } from "../../ingest/upload/queue/withdrawFile";
import { normalizeName } from "../../lib/fileNames";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { uploadHistoryAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { confirmRemoval } from "../files/confirmRemoval";
import { selectDamFile } from "../files/damFileSelection";
import { removedNamesAtom, removeWithUndo } from "../files/storedLocalFiles";
import { retryUpload } from "../files/useLocalFileSelect";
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
  const removed = useAtomValue(removedNamesAtom);
  return useMemo(
    () => ({
      sources: ["local"],
      items: [
        ...uploads,
        // An entry without a key whose queue item is gone was never finished.
        ...history.filter((entry) => isLocal(entry) && entry.s3Key).map(preparedFileToReadyItem),
      ].filter(({ name }) => !removed.has(normalizeName(name))),
      select: ({ id, name, thumbnailUrl, duration, drmProtected }) =>
        selectDamFile(DamType.LOCAL, { id, name, thumbnailUrl, duration, drmProtected }),
      remove,
      retry(row) {
        const upload = findUpload(row);
        if (upload) void retryUpload(upload);
      },
    }),
    [uploads, history, removed],
  );
}

async function remove(row: ReadyItem): Promise<void> {
  const upload = findUpload(row);
  if (!upload || upload.status === "completed") {
    removeWithUndo({ s3Key: row.id, name: row.name });
    return;
  }
  confirmRemoval(upload, async (item) => {
    await withdrawFile(row.id);
    await uploadQueue.discardUpload(item);
  });
}
