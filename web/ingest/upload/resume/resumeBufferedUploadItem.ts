import type { DesktopApi } from "../../../../src/shared/desktopApi";
import { errorMessage } from "../../../lib/errorMessage";
import type { PageStorage } from "../../../platform/browserStorage";
import { desktopBridge } from "../../../platform/desktopBridge";
import type { UploadQueueItem } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { FileRangeFile, type ReadRange } from "./FileRangeFile";
import {
  checkResumeEligibility,
  isSameGrantedFile,
  readBufferedUploadResume,
  resumeStateFromRecord,
} from "./resumeRecord";

/** The desktop process sends each answer as one message, and ends with all its windows over one that is too large. */
export const LARGEST_READ_BYTES = 64 * 1024 * 1024;

interface ResumeDeps {
  files?: Pick<DesktopApi["files"], "stat" | "readRange">;
  storage?: PageStorage;
}

/** Rebuilds the queue item of an upload that a reload interrupted. Returns null if it can't be resumed. */
export async function resumeBufferedUploadItem(
  assetId: string,
  damType: string,
  { files = desktopBridge()?.files, storage }: ResumeDeps = {},
): Promise<UploadQueueItem | null> {
  if (damType !== DamType.LOCAL) return null;
  const refuse = (reason: string) => {
    console.info(`[BufferedUploadResume] not resuming ${assetId}: ${reason}`);
    return null;
  };
  const verdict = checkResumeEligibility(assetId, readBufferedUploadResume(storage), files !== undefined);
  if (!verdict.ok) return refuse(verdict.reason);
  const record = verdict.state;
  try {
    const stat = (await files?.stat(record.path)) ?? null;
    if (!files || !isSameGrantedFile(record, stat)) return refuse("source file missing or changed");
  } catch (error) {
    console.warn("[BufferedUploadResume] stat failed:", errorMessage(error));
    return null;
  }
  return {
    id: assetId,
    source: DamType.LOCAL,
    fileName: record.fileName,
    file: new FileRangeFile({
      async read(start, end) {
        const bytes = readInPieces((from, to) => files.readRange(record.path, from, to), start, end);
        await bytes.catch(() => {});
        // As the browser does for a picked file: its upload must not go on with parts of another version.
        if (!isSameGrantedFile(record, await files.stat(record.path)))
          throw new DOMException("The file was changed or moved", "NotReadableError");
        return bytes;
      },
      size: record.size,
      type: record.fileType || "video/mp4",
      path: record.path,
      name: record.fileName,
      lastModified: record.mtimeMs,
    }),
    status: "queued",
    progress: 0,
    s3Key: null,
    error: null,
    addedAt: Date.now(),
    fileSize: record.size,
    useDrm: record.drm,
    resume: resumeStateFromRecord(record),
  };
}

async function readInPieces(read: ReadRange, start: number, end: number): ReturnType<ReadRange> {
  if (end - start <= LARGEST_READ_BYTES) return read(start, end);
  const bytes = new Uint8Array(end - start);
  for (let at = start; at < end; at += LARGEST_READ_BYTES) {
    bytes.set(await read(at, Math.min(at + LARGEST_READ_BYTES, end)), at - start);
  }
  return bytes;
}
