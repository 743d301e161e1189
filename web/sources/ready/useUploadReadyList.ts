import { useEffect, useMemo } from "react";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { withdrawFile } from "../../ingest/upload/queue/withdrawFile";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { confirmRemoval } from "../files/confirmRemoval";
import { watchExports } from "../files/newerExport";
import { storedFileItem } from "../files/storedFileItem";
import { isRemovedAtom, readyLocalFilesAtom, removeWithUndo } from "../files/storedLocalFiles";
import { useDAMFileSelection } from "../files/useDAMFileSelection";
import { retryUpload } from "../files/useLocalFileSelect";
import { cutText } from "../rows/cuts";
import { localUploadItem } from "../rows/localUploadItem";
import type { ReadyItem } from "../rows/readyItem";
import type { ReadyList } from "../rows/readyList";

/** The uploads, then the stored films. */
const rowsAtom = atom((get) => {
  const isRemoved = get(isRemovedAtom);
  const uploads = get(uploadQueueAtom).filter((item) => item.source === DamType.LOCAL && !isRemoved(item.id));
  const films = get(readyLocalFilesAtom).map((file) => {
    const film = storedFileItem(get, file);
    // After a reload, the page can't tell whether its file was exported again. When it was uploaded, the row says anyway.
    return { ...film, cut: film.modifiedAt ? cutText(film) : undefined };
  });
  return [...uploads.map((item) => localUploadItem(get, item)), ...films];
});
const findUpload = ({ id }: ReadyItem) => sharedStore.get(uploadQueueAtom).find((item) => item.id === id);

/** Local files in the service's storage: the running uploads, then the finished ones. */
export function useUploadReadyList(): ReadyList {
  const items = useAtomValue(rowsAtom);
  useEffect(watchExports, []);
  const { handleFileSelect } = useDAMFileSelection({ damType: DamType.LOCAL });
  return useMemo(
    () => ({
      sources: ["local"],
      items,
      select: ({ id, name, thumbnailUrl, duration, drmProtected }) =>
        handleFileSelect({ id, name, thumbnailUrl, duration, drmProtected }),
      remove,
      retry(row) {
        const upload = findUpload(row);
        if (upload) void retryUpload(upload);
      },
    }),
    [items, handleFileSelect],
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
    void uploadQueue.discardUpload(item);
  });
}
