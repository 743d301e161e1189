import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { sharedStore } from "../../../stores/sharedStore";
import { isPathOfStoredFilm } from "../../../stores/uploadedVersions";
import type { UploadFile } from "../../../stores/uploadQueueState";
import { FileRangeFile } from "./FileRangeFile";
import {
  type BufferedUploadResumeRecord,
  clearBufferedUploadResume,
  readBufferedUploadResume,
  readUploadRecords,
  uploadOwnerAtom,
  writeBufferedUploadResume,
} from "./resumeRecord";

type Facts = Omit<
  BufferedUploadResumeRecord,
  "v" | "assetId" | "fileName" | "fileType" | "owner" | keyof GrantedFile
>;

const grants = new Map<string, ReadGrant>();

/**
 * What lets an upload survive a reload of the desktop page: the shell's permission to read the file, and
 * the stored record of its progress. Both last from the pick to the end of the upload. In a browser it does nothing.
 */
export class ReadGrant {
  private facts: Facts | undefined;
  private isRequested = false;
  private isReleased = false;

  private constructor(
    private readonly assetId: string,
    private readonly file: UploadFile,
    /** The grant from before the reload, for a resumed upload. */
    private info?: GrantedFile,
  ) {}

  /** Returns the grant of this upload. Another file for it, such as one that was picked again, gets a new one. */
  static of(assetId: string, file: UploadFile, info?: GrantedFile): ReadGrant {
    const known = grants.get(assetId);
    if (known?.file === file) return known;
    // An upload that begins anew keeps the permission of the former one.
    const former = [...grants.values()].find((one) => one.file === file)?.info;
    const source = file instanceof File ? former : (info ?? sourceOf(file));
    const grant = new ReadGrant(assetId, file, source);
    grant.facts = known?.facts ?? readBufferedUploadResume(assetId) ?? undefined;
    grants.set(assetId, grant);
    return grant;
  }

  static find(assetId: string): ReadGrant | undefined {
    return grants.get(assetId);
  }

  /** The file as it was when it was picked. */
  get source(): GrantedFile | undefined {
    return this.info;
  }

  /** Asks the shell, once, for a grant on a freshly picked file. */
  async request(): Promise<void> {
    const files = getDesktopBridge()?.files;
    if (this.isRequested || this.info || !files || !(this.file instanceof File)) return;
    this.isRequested = true;
    try {
      const info = await files.grantRead(this.file);
      if (!info) return;
      this.info = info;
      if (this.isReleased) revokeReadGrant(info.path);
      else this.persist();
    } catch (error) {
      // The next run asks again.
      this.isRequested = false;
      console.warn("[HLS] file read grant failed — no reload resume:", error);
    }
  }

  persistResumeRecord(facts: Partial<Facts>): void {
    const unplanned = { pdtAnchorEpochMs: Date.now(), totalChunks: 0, anchor: 0, segments: "", thumbs: "" };
    this.facts = { ...unplanned, ...this.facts, ...facts };
    this.persist();
  }

  releaseReadGrant(): void {
    this.isReleased = true;
    if (grants.get(this.assetId) === this) grants.delete(this.assetId);
    clearBufferedUploadResume(this.assetId);
    revokeReadGrant(this.info?.path);
  }

  private persist(): void {
    const { assetId, file, info, facts } = this;
    if (!info || !facts || this.isReleased) return;
    writeBufferedUploadResume({
      ...facts,
      v: 1,
      assetId,
      fileName: file.name,
      fileType: file.type,
      owner: sharedStore.get(uploadOwnerAtom) ?? undefined,
      ...info,
    });
  }
}

/** A range file is read with a grant from before. */
const sourceOf = (file: UploadFile): GrantedFile | undefined =>
  file instanceof FileRangeFile
    ? { path: file.path, size: file.size, mtimeMs: file.lastModified }
    : undefined;

/** Gives the permission back, unless another upload or a stored film is of that file, which may be exported again. */
export function revokeReadGrant(path: string | undefined): void {
  if (!path || isPathOfStoredFilm(path) || readUploadRecords().some((record) => record.path === path)) return;
  getDesktopBridge()
    ?.files.revokeRead(path)
    .catch((error) => console.warn("[HLS] file read grant revoke failed:", error));
}
