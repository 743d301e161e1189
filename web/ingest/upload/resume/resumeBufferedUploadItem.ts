import type { DesktopApi, GrantedFile } from "../../../../src/shared/desktopApi";
import { withTimeout } from "../../../../src/shared/withTimeout";
import { errorMessage } from "../../../lib/errorMessage";
import type { PageStorage } from "../../../platform/browserStorage";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import type { UploadQueueItem } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { FileRangeFile, type ReadRange } from "./FileRangeFile";
import {
  type BufferedUploadResumeRecord,
  checkResumeEligibility,
  isSameGrantedFile,
  readBufferedUploadResume,
  resumeStateFromRecord,
} from "./resumeRecord";

/** The desktop process sends each answer as one message, and ends with all its windows over one that is too large. */
export const LARGEST_READ_BYTES = 64 * 1024 * 1024;

/** A network drive can leave a request without a response, and the seat lapses without a heartbeat. */
const STAT_TIMEOUT_MS = 3_000;

interface ResumeDeps {
  files?: Pick<DesktopApi["files"], "stat" | "readRange">;
  storage?: PageStorage;
}

/** Reads a picked file by way of the desktop shell: a reload has lost its handle, or the handle is of no use any more. */
export function createRangeFile(
  { name, type, path, size, mtimeMs }: GrantedFile & { name: string; type: string },
  files: Pick<DesktopApi["files"], "stat" | "readRange">,
): FileRangeFile {
  return new FileRangeFile({
    async read(start, end) {
      const bytes = readInPieces((from, to) => files.readRange(path, from, to), start, end);
      await bytes.catch(() => {});
      // As the browser does for a picked file: its upload must not go on with parts of another version.
      if (!isSameGrantedFile({ size, mtimeMs }, await files.stat(path)))
        throw new DOMException("The file was changed or moved", "NotReadableError");
      return bytes;
    },
    size,
    type: type || "video/mp4",
    path,
    name,
    lastModified: Math.trunc(mtimeMs),
  });
}

/** The queue item of a recorded upload. */
export function uploadItemOf(
  record: BufferedUploadResumeRecord,
  files: Pick<DesktopApi["files"], "stat" | "readRange">,
): UploadQueueItem {
  const resume = resumeStateFromRecord(record);
  const { assetId: id, fileName, fileType, path, size, mtimeMs, duration, error = null } = record;
  return {
    id,
    source: DamType.LOCAL,
    fileName,
    file: createRangeFile({ name: fileName, type: fileType, path, size, mtimeMs }, files),
    status: record.status ?? "queued",
    progress: Math.round((resume.segments.length / (resume.totalChunks || 1)) * 100),
    error,
    addedAt: record.addedAt ?? Date.now(),
    fileSize: size,
    localFilePath: path,
    duration,
    useDrm: record.drm,
    wasDrmDefault: record.wasDrmDefault,
    resume,
  };
}

/** The upload that a presentation needs to go on after a reload, as the queue lists it again. Null if it can't go on. */
export async function resumeBufferedUploadItem(
  assetId: string,
  damType: string,
  { files = getDesktopBridge()?.files, storage }: ResumeDeps = {},
): Promise<UploadQueueItem | null> {
  if (damType !== DamType.LOCAL) return null;
  const refuse = (reason: string) => {
    console.info(`[BufferedUploadResume] not resuming ${assetId}: ${reason}`);
    return null;
  };
  const record = readBufferedUploadResume(assetId, storage);
  const verdict = checkResumeEligibility(assetId, record, files !== undefined);
  if (!verdict.ok) return refuse(verdict.reason);
  if (!files) return null;
  const { state } = verdict;
  const found = await withTimeout(files.stat(state.path), STAT_TIMEOUT_MS, "stat").catch((error: unknown) => {
    console.warn("[BufferedUploadResume] stat failed:", errorMessage(error));
    return null;
  });
  // A file can also be away for now, such as one on a network drive: its upload waits for it.
  if (found && !isSameGrantedFile(state, found)) return refuse("source file missing or changed");
  return { ...uploadItemOf(state, files), id: assetId };
}

async function readInPieces(read: ReadRange, start: number, end: number): ReturnType<ReadRange> {
  if (end - start <= LARGEST_READ_BYTES) return read(start, end);
  const bytes = new Uint8Array(end - start);
  for (let at = start; at < end; at += LARGEST_READ_BYTES) {
    bytes.set(await read(at, Math.min(at + LARGEST_READ_BYTES, end)), at - start);
  }
  return bytes;
}
