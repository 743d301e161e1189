import * as z from "zod/mini";
import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { streamNameFromFile } from "../../../lib/fileNames";
import { decodeIndexRanges } from "../../../lib/indexRanges";
import { optional } from "../../../lib/schemaFields";
import { type PageStorage, tabStorage } from "../../../platform/browserStorage";
import type { ResumeState } from "../../../stores/uploadQueueState";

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
});
export type BufferedUploadResumeRecord = z.infer<typeof BufferedUploadResumeRecord>;

/** How far an upload has come: what a later run for the same file starts from. */
export type UploadProgress = Omit<ResumeState, "source">;

export type ResumeEligibility =
  | { ok: true; state: BufferedUploadResumeRecord }
  | { ok: false; reason: "no-file-access" | "no-state" | "other-asset" | "not-planned" | "nothing-uploaded" };

const isSameAsset = (one: string, other: string) => streamNameFromFile(one) === streamNameFromFile(other);

export function readBufferedUploadResume(
  storage: PageStorage = tabStorage,
): BufferedUploadResumeRecord | null {
  try {
    return BufferedUploadResumeRecord.parse(JSON.parse(storage.read(STORAGE_KEY) ?? ""));
  } catch {
    return null;
  }
}

export function writeBufferedUploadResume(record: BufferedUploadResumeRecord): void {
  tabStorage.write(STORAGE_KEY, JSON.stringify(record));
}

/** With an asset id, removes the record only if it belongs to that asset. */
export function clearBufferedUploadResume(assetId?: string): void {
  if (assetId === undefined || isSameAsset(readBufferedUploadResume()?.assetId ?? "", assetId)) {
    tabStorage.write(STORAGE_KEY, null);
  }
}

export function checkResumeEligibility(
  assetId: string,
  record: BufferedUploadResumeRecord | null,
  hasFileAccess: boolean,
): ResumeEligibility {
  if (!hasFileAccess) return { ok: false, reason: "no-file-access" };
  if (!record) return { ok: false, reason: "no-state" };
  if (!isSameAsset(record.assetId, assetId)) return { ok: false, reason: "other-asset" };
  if (record.totalChunks <= 0) return { ok: false, reason: "not-planned" };
  if (resumeStateFromRecord(record).segments.length === 0) return { ok: false, reason: "nothing-uploaded" };
  return { ok: true, state: record };
}

export function isSameGrantedFile(record: BufferedUploadResumeRecord, stat: GrantedFile | null): boolean {
  return stat?.size === record.size && stat.mtimeMs === record.mtimeMs;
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
