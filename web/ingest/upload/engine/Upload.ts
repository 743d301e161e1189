import { ReadGrant } from "../resume/ReadGrant";
import type { UploadRun } from "./UploadRun";

/** Those that have begun and are neither complete nor given up. */
const uploads = new Map<string, Upload>();

/** A file's upload, over all its runs: what a restart, or a reload of the page, continues from. */
export class Upload {
  /** The latest run. It outlives its end: it answers late seeks, and the next run continues it. */
  run: UploadRun | undefined;

  private constructor(
    readonly assetId: string,
    /** As chosen for its first run. The plan depends on it, even if the service then makes no protected copy. */
    readonly drmEnabled: boolean,
  ) {}

  /** Returns the file's upload if it has begun before. */
  static of(assetId: string, drmEnabled: boolean): Upload {
    const upload = uploads.get(assetId) ?? new Upload(assetId, drmEnabled);
    for (const other of uploads.values()) if (other !== upload) other.run?.dropCopy();
    uploads.set(assetId, upload);
    return upload;
  }

  static find(assetId: string): Upload | undefined {
    return uploads.get(assetId);
  }

  end(): void {
    ReadGrant.find(this.assetId)?.releaseReadGrant();
    uploads.delete(this.assetId);
  }
}
