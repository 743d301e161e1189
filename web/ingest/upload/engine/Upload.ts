import type { ResumeState, UploadFile } from "../../../stores/uploadQueueState";
import { ReadGrant } from "../resume/ReadGrant";
import type { UploadRun } from "./UploadRun";

let latest: Upload | undefined;

/** A file's upload, over all its runs: what a restart, or a reload of the page, continues from. */
export class Upload {
  readonly grant: ReadGrant;
  /** The latest run. It outlives its end: it answers late seeks, and the next run continues it. */
  run: UploadRun | undefined;

  private constructor(
    readonly assetId: string,
    file: UploadFile,
    resume: ResumeState | undefined,
    /** As chosen for its first run. The plan depends on it, even if the service then makes no protected copy. */
    readonly drmEnabled: boolean,
  ) {
    this.grant = new ReadGrant(assetId, file, resume?.source);
  }

  /** Returns the file's upload if it has begun before. One file uploads at a time, so any other upload is over. */
  static of(assetId: string, file: UploadFile, resume: ResumeState | undefined, drmEnabled: boolean): Upload {
    if (latest?.assetId === assetId) return latest;
    latest?.end();
    latest = new Upload(assetId, file, resume, drmEnabled);
    return latest;
  }

  end(): void {
    this.grant.releaseReadGrant();
    if (latest === this) latest = undefined;
  }
}
