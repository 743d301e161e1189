import * as z from "zod/mini";
import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { isSameStorageKey } from "../../../lib/fileNames";
import { decodeIndexRanges } from "../../../lib/indexRanges";
import { optional } from "../../../lib/schemaFields";
import { type PageStorage, tabStorage } from "../../../platform/browserStorage";
import { currentUserIdAtom } from "../../../stores/identityState";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { type ResumeState, resumableUploadsAtom } from "../../../stores/uploadQueueState";
import { currentOrganizationIdAtom, isWorkspaceKnownAtom } from "../../../stores/workspaceState";

const STORAGE_KEY = "publisher-buffered-upload";

const BufferedUploadResumeRecord = z.object({
  v: z.literal(1),
  assetId: z.string(),
  fileName: z.string(),
  fileType: z.string(),
  path: z.string(),
  size: z.number(),
  mtimeMs: z.number(),
  pdtAnchorEpochMs: z.number(),
  totalChunks: z.int(),
  anchor: z.int(),
  /** Range lists of the confirmed segments and of those with a thumbnail. */
  segments: z.string(),
  thumbs: z.string(),
  thumbRes: optional(z.object({ width: z.number(), height: z.number() })),
  drm: optional(z.boolean()),
  wasDrmDefault: optional(z.boolean()),
  /** As in the queue; absent while it is unknown. */
  status: optional(z.enum(["queued", "processing", "failed"])),
  error: optional(z.string()),
  duration: optional(z.number()),
  addedAt: optional(z.number()),
  /** Whose upload it is, and in which workspace. */
  owner: optional(z.string()),
});
export type BufferedUploadResumeRecord = z.infer<typeof BufferedUploadResumeRecord>;

/** The person and the workspace of this page. */
export const uploadOwnerAtom = atom((get) => {
  const userId = get(currentUserIdAtom);
  return userId && get(isWorkspaceKnownAtom) ? `${userId} ${get(currentOrganizationIdAtom) ?? ""}` : null;
});

/** How far an upload has come: what a later run for the same file starts from. */
export type UploadProgress = Omit<ResumeState, "source">;

export type ResumeEligibility =
  | { ok: true; state: BufferedUploadResumeRecord }
  | { ok: false; reason: "no-file-access" | "no-state" | "other-asset" | "not-planned" | "nothing-uploaded" };

/** The unfinished uploads of this page, in the order of its list. */
export function readUploadRecords(storage: PageStorage = tabStorage): BufferedUploadResumeRecord[] {
  try {
    return z.array(BufferedUploadResumeRecord).parse(JSON.parse(storage.read(STORAGE_KEY) ?? ""));
  } catch {
    return [];
  }
}

export function readBufferedUploadResume(
  assetId: string,
  storage?: PageStorage,
): BufferedUploadResumeRecord | null {
  return readUploadRecords(storage).find((record) => isSameStorageKey(record.assetId, assetId)) ?? null;
}

export function writeUploadRecords(records: readonly BufferedUploadResumeRecord[]): void {
  tabStorage.write(STORAGE_KEY, records.length > 0 ? JSON.stringify(records) : null);
  // One without an owner is dropped by the next page.
  const kept = readUploadRecords().filter(({ owner }) => owner);
  sharedStore.set(resumableUploadsAtom, new Set(kept.map(({ assetId }) => assetId)));
}

export function writeBufferedUploadResume(record: BufferedUploadResumeRecord): void {
  const records = readUploadRecords();
  const index = records.findIndex(({ assetId }) => assetId === record.assetId);
  writeUploadRecords(index < 0 ? [...records, record] : records.with(index, record));
}

export const clearBufferedUploadResume = (assetId: string): void =>
  writeUploadRecords(readUploadRecords().filter((record) => !isSameStorageKey(record.assetId, assetId)));

export function checkResumeEligibility(
  assetId: string,
  record: BufferedUploadResumeRecord | null,
  hasFileAccess: boolean,
): ResumeEligibility {
  if (!hasFileAccess) return { ok: false, reason: "no-file-access" };
  if (!record) return { ok: false, reason: "no-state" };
  if (!isSameStorageKey(record.assetId, assetId)) return { ok: false, reason: "other-asset" };
  if (record.totalChunks <= 0) return { ok: false, reason: "not-planned" };
  if (resumeStateFromRecord(record).segments.length === 0) return { ok: false, reason: "nothing-uploaded" };
  return { ok: true, state: record };
}

/** Network drives differ in how exactly they tell a date. */
export function isSameGrantedFile(
  known: Pick<GrantedFile, "size" | "mtimeMs">,
  stat: GrantedFile | null,
): boolean {
  return stat?.size === known.size && Math.trunc(stat.mtimeMs) === Math.trunc(known.mtimeMs);
}

export function resumeStateFromRecord(record: BufferedUploadResumeRecord): ResumeState {
  const { path, size, mtimeMs, thumbRes, pdtAnchorEpochMs, totalChunks, anchor } = record;
  return {
    segments: decodeIndexRanges(record.segments, totalChunks),
    thumbs: decodeIndexRanges(record.thumbs, totalChunks),
    thumbRes,
    pdtAnchorEpochMs,
    totalChunks,
    anchor,
    source: { path, size, mtimeMs },
  };
}

/** The segment to seek to if the upload had jumped ahead. A seek starts one segment before its target. */
export function resumeSeekTarget({ anchor, totalChunks, segments }: UploadProgress): number | undefined {
  if (anchor <= 0 || anchor >= totalChunks) return undefined;
  const hasGapBefore = segments.filter((index) => index < anchor).length < anchor;
  return hasGapBefore ? Math.min(anchor + 1, totalChunks - 1) : undefined;
}
