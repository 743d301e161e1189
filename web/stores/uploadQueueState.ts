import { atom } from "./sharedStore";

export type UploadStatus = "queued" | "uploading" | "processing" | "completed" | "failed";

/** A file that is being made presentable; the ingest feature adds what else it keeps about it. */
export interface UploadQueueItem {
  id: string;
  source: string;
  fileName: string;
  status: UploadStatus;
  progress: number;
  s3Key: string | null;
  error: string | null;
  addedAt: number;
  file?: File;
  phase?: string;
  frameioAssetId?: string;
  fileSize?: number;
  localFilePath?: string;
  useDrm?: boolean;
  useMediaPackage?: boolean;
  uploadDeferred?: boolean;
}

/** Files that can be buffered without caching at a time: each takes a channel. */
export const MEDIA_PACKAGE_FILE_LIMIT = 5;

export type MediaPackageStatus = "claiming" | "queued" | "ingesting" | "ready" | "error" | "removing";

export interface MediaPackageItem {
  fileId: string;
  name: string;
  status: MediaPackageStatus;
  file?: File;
  priorStatus?: MediaPackageStatus;
  channelId?: string;
  useDrm?: boolean;
  error?: string;
}

export const uploadQueueAtom = atom<UploadQueueItem[]>([]);
export const mediaPackageQueueAtom = atom<MediaPackageItem[]>([]);
