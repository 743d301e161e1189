import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { desktopBridge } from "../../../platform/desktopBridge";
import type { UploadFile } from "../../../stores/uploadQueueState";
import {
  type BufferedUploadResumeRecord,
  clearBufferedUploadResume,
  writeBufferedUploadResume,
} from "./resumeRecord";

type Progress = Omit<
  BufferedUploadResumeRecord,
  "v" | "assetId" | "fileName" | "fileType" | keyof GrantedFile
>;

/**
 * What lets an upload survive a reload of the desktop page: the shell's permission to read the file, and
 * the stored record of its progress. Both last over all runs of the upload. In a browser it does nothing.
 */
export class ReadGrant {
  private progress: Progress | undefined;
  private isRequested = false;
  private isReleased = false;

  constructor(
    private readonly assetId: string,
    private readonly file: UploadFile,
    /** The grant from before the reload, for a resumed upload. */
    private info?: GrantedFile,
  ) {}

  /** Asks the shell, once, for a grant on a freshly picked file. */
  async request(): Promise<void> {
    const files = desktopBridge()?.files;
    if (this.isRequested || this.info || !files || !(this.file instanceof File)) return;
    this.isRequested = true;
    clearBufferedUploadResume();
    try {
      const info = await files.grantRead(this.file);
      if (!info) return;
      if (this.isReleased) return revokeReadGrant(info.path);
      this.info = info;
      if (this.progress) this.persistResumeRecord(this.progress);
    } catch (error) {
      // The next run asks again.
      this.isRequested = false;
      console.warn("[HLS] file read grant failed — no reload resume:", error);
    }
  }

  persistResumeRecord(progress: Progress): void {
    this.progress = progress;
    if (!this.info) return;
    const { assetId, file } = this;
    writeBufferedUploadResume({
      v: 1,
      assetId,
      fileName: file.name,
      fileType: file.type,
      ...this.info,
      ...progress,
    });
  }

  releaseReadGrant(): void {
    this.isReleased = true;
    if (!this.info) return;
    clearBufferedUploadResume(this.assetId);
    revokeReadGrant(this.info.path);
    this.info = undefined;
  }
}

function revokeReadGrant(path: string): void {
  desktopBridge()
    ?.files.revokeRead(path)
    .catch((error) => console.warn("[HLS] file read grant revoke failed:", error));
}
