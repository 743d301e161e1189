import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { folderOf, isSameStorageKey } from "../../lib/fileNames";
import type { LocalFileRecord } from "../../stores/localFiles";
import type { Getter } from "../../stores/sharedStore";
import { uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import { LOCAL_FILE_TTL_MS, spriteUrlsAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import type { ReadyItem } from "../rows/readyItem";
import { readyItemLabels } from "../rows/readyItems";

/** A stored film as a row. Each list adds what its protection allows. */
export function storedFileItem(get: Getter, file: LocalFileRecord): ReadyItem {
  const { s3Key: id, name, duration, drmProtected, uploadedAt } = file;
  const { modifiedAt, path, addedAt = uploadedAt } = get(uploadedVersionOfAtom)(id);
  // The service can list a file before its picture is made.
  const [, sprites] = [...get(spriteUrlsAtom)].find(([assetId]) => isSameStorageKey(assetId, id)) ?? [];
  const upload = findUploadOf(get(uploadQueueAtom), id);
  const { thumbnailUrl, vttUrl } = [file, sprites, upload].find((one) => one?.thumbnailUrl) ?? {};
  return {
    id,
    name,
    thumbnailUrl: thumbnailUrl ?? undefined,
    vttUrl: vttUrl ?? undefined,
    duration: duration ?? undefined,
    ...readyItemLabels({ duration, fileSize: file.size }),
    status: "ready",
    source: "local",
    selectable: true,
    expiresAt: uploadedAt ? uploadedAt + LOCAL_FILE_TTL_MS : undefined,
    drmProtected,
    addedAt,
    modifiedAt,
    uploadedAt,
    folder: folderOf(path),
  };
}
