import type { ResumeState, UploadFile } from "../../../stores/uploadQueueState";
import { ReadGrant } from "../resume/ReadGrant";
import type { UploadRun } from "./UploadRun";

/** Those that have begun and are neither complete nor given up. */
const uploads = new Map<string, Upload>();

/** A file's upload, over all its runs: what a restart, or a reload of the page, continues from. */
export class Upload {
  grant: ReadGrant;
  /** The latest run. It outlives its end: it answers late seeks, and the next run continues it. */
  run: UploadRun | undefined;

  private constructor(
    readonly assetId: string,
    file: UploadFile,
    resume: ResumeState | undefined,
    /** As chosen for its first run. The plan depends on it, even if the service then makes no protected copy. */
    readonly drmEnabled: boolean,
  ) {
    this.grant = ReadGrant.of(assetId, file, resume?.source);
  }

  /** Returns the file's upload if it has begun before. */
  static of(assetId: string, file: UploadFile, resume: ResumeState | undefined, drmEnabled: boolean): Upload {
    const upload = uploads.get(assetId) ?? new Upload(assetId, file, resume, drmEnabled);
    // The file may have been picked again.
    upload.grant = ReadGrant.of(assetId, file, resume?.source);
    for (const other of uploads.values()) if (other !== upload) other.run?.dropCopy();
    uploads.set(assetId, upload);
    return upload;
  }

  static find(assetId: string): Upload | undefined {
    return uploads.get(assetId);
  }

  end(): void {
    this.grant.releaseReadGrant();
    uploads.delete(this.assetId);
  }
}
