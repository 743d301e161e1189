import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { folderOf, isSameStorageKey } from "../../lib/fileNames";
import type { LocalFileRecord } from "../../stores/localFiles";
import type { Getter } from "../../stores/sharedStore";
import { uploadedVersionOfAtom } from "../../stores/uploadedVersions";
import { LOCAL_FILE_TTL_MS, spriteUrlsAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import type { ReadyItem } from "../rows/readyItem";
import { preparedFileToReadyItem } from "../rows/readyItems";

/** A stored film as a row. Each list adds what its protection allows. */
export function storedFileItem(get: Getter, file: LocalFileRecord): ReadyItem {
  const { s3Key: id, name, drmProtected, uploadedAt } = file;
  const { modifiedAt, path } = get(uploadedVersionOfAtom)(id);
  // The service can list a file before its picture is made.
  const [, sprites] = [...get(spriteUrlsAtom)].find(([assetId]) => isSameStorageKey(assetId, id)) ?? [];
  const upload = findUploadOf(get(uploadQueueAtom), id);
  const { thumbnailUrl, vttUrl } = [file, sprites, upload].find((one) => one?.thumbnailUrl) ?? {};
  const entry = {
    id,
    name,
    source: DamType.LOCAL,
    addedAt: uploadedAt,
    thumbnailUrl: thumbnailUrl ?? undefined,
    vttUrl: vttUrl ?? undefined,
    duration: file.duration ?? undefined,
    fileSize: file.size ?? undefined,
    drmProtected,
  };
  return {
    ...preparedFileToReadyItem(entry),
    expiresAt: uploadedAt ? uploadedAt + LOCAL_FILE_TTL_MS : undefined,
    modifiedAt,
    uploadedAt,
    folder: folderOf(path),
  };
}
