import type { StorageOwner } from "../../analytics/damPublishProps";
import { baseFileName } from "../../lib/fileNames";
import { atom } from "../../stores/sharedStore";
import type { DamType, PlaybackMode, SourceType } from "../../stores/vocabulary";

/** A buffered or cloud-storage file; for a channel `assetId` is the channel's id. */
export interface SelectedDamFile {
  assetId: string;
  name: string;
  damType: DamType;
  /** Milliseconds since the epoch; the presentation ends when it passes. */
  expiresAt?: number;
  /** Seconds. */
  metadataDuration?: number;
  createdAt?: string;
  /** The storage and asset that a channel's copy was made from. */
  sourceDamType?: DamType;
  sourceAssetId?: string;
  playbackMode?: PlaybackMode;
  storage?: StorageOwner;
  /** False when there is no encrypted copy of it. */
  drmProtected?: boolean;
}

/** What the presenter has chosen to show; it stays chosen between two presentations. */
export interface SelectedSource {
  type: SourceType;
  displayId?: number;
  windowId?: number;
  /** Absolute path on this machine. */
  filePath?: string;
  damFile?: SelectedDamFile;
  mirisAssetUuid?: string;
  mirisAssetName?: string;
  /** Viewers share the orientation of the model. */
  mirisSharedOrientationControl?: boolean;
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Bytes. */
  fileSize?: number;
  screenDisplayName?: string;
  /** Icon URL of the window's application. */
  icon?: string;
  windowTitle?: string;
}

export const selectedSourceAtom = atom<SelectedSource | null>(null);
export const selectedSourceTypeAtom = atom((get) => get(selectedSourceAtom)?.type ?? "");

/** The name of a real-time or buffered file; null for any other source. */
export function fileNameOf(source: SelectedSource | null): string | null {
  if (source?.type === "file") return baseFileName(source.filePath);
  return source?.damFile?.name || null;
}
