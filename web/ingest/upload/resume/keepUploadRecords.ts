import { combineEnds } from "../../../lib/combineEnds";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { followAtom, sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom, uploadsAtom, upsertUploadItemAtom } from "../../../stores/uploadQueueState";
import { ReadGrant } from "./ReadGrant";
import { uploadItemOf } from "./resumeBufferedUploadItem";
import { readUploadRecords, uploadOwnerAtom, writeUploadRecords } from "./resumeRecord";

/**
 * Lets every unfinished upload of the desktop app outlast a reload, a crash of the page and a new sign-in of the same
 * person. In a browser it does nothing. Returns the function that ends this.
 */
export function keepUploadRecords(): () => void {
  if (!getDesktopBridge()?.files) return () => {};
  return combineEnds(
    followAtom(uploadOwnerAtom, (owner) => {
      if (owner) restoreUploads(owner);
    }),
    followAtom(uploadsAtom, recordUploads),
  );
}

/** The queue's facts by upload, as they were recorded last. */
const recorded = new Map<string, string>();

function recordUploads(): void {
  for (const item of sharedStore.get(uploadsAtom)) {
    const { id, file, resume, status, error, duration, addedAt, useDrm: drm, wasDrmDefault } = item;
    if (!file || status === "completed" || status === "uploading") continue;
    const facts = { status, error: error ?? undefined, duration, addedAt, drm, wasDrmDefault };
    const text = JSON.stringify([facts, item.localFilePath]);
    if (recorded.get(id) === text) continue;
    recorded.set(id, text);
    const grant = ReadGrant.of(id, file, resume?.source);
    grant.persistResumeRecord(facts);
    void grant.request();
  }
}

function restoreUploads(owner: string): void {
  const files = getDesktopBridge()?.files;
  const records = readUploadRecords().filter((record) => record.owner === owner);
  // The others are of somebody else, or of a workspace that was left.
  writeUploadRecords(records);
  const listed = new Set(sharedStore.get(uploadQueueAtom).map(({ id }) => id));
  for (const record of records) {
    if (files && !listed.has(record.assetId))
      sharedStore.set(upsertUploadItemAtom, uploadItemOf(record, files));
  }
}
