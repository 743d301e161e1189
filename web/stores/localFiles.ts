import { isSameStorageKey } from "../lib/fileNames";
import { atom, type Getter } from "./sharedStore";
import type { PlaybackMode } from "./vocabulary";

/** A film that somebody has uploaded, as the service lists it. */
export interface LocalFileRecord {
  /** The file's storage key and its identity. */
  s3Key: string;
  name: string;
  /** Bytes. */
  size?: number | null;
  /** Seconds. */
  duration?: number | null;
  thumbnailUrl?: string | null;
  vttUrl?: string | null;
  uploadedAt: number;
  isPrepared: boolean;
  transcodingStatus?: string | null;
  /** False says that the file was uploaded with DRM off; absent says nothing. */
  drmProtected?: boolean;
  localFilePath?: string | null;
  playbackMode?: PlaybackMode;
  isCustomerBucket?: boolean;
}

/** The user's uploads, as the service last listed them for this workspace. */
export const localFileRecordsAtom = atom<readonly LocalFileRecord[]>([]);

/** For what a screen says. Another cut of the same name need not be stored. */
export const preparedLocalFileNamesAtom = atom((get) =>
  get(localFileRecordsAtom)
    .filter(({ isPrepared }) => isPrepared)
    .map(({ name }) => name),
);

/** A film that is stored whole. */
export const findStoredFilm = (get: Getter, assetId: string | undefined): LocalFileRecord | undefined =>
  get(localFileRecordsAtom).find(({ isPrepared, s3Key }) => isPrepared && isSameStorageKey(s3Key, assetId));
