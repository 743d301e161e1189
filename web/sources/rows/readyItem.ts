import type { DamType, StorageProvider } from "../../stores/vocabulary";

export type ReadyStatus = "ready" | "failed" | "queued" | "buffering" | "removing" | "claiming" | "starting";

/** "local" lies in the service's storage, "webrtc" is played from this computer in real time. */
export type ReadySource = "local" | "mediapackage" | "webrtc" | "screenshare" | "miris" | StorageProvider;

/** Anything that can be presented, as one row of a list. */
export interface ReadyItem {
  id: string;
  name: string;
  status: ReadyStatus;
  source: ReadySource;
  /** A click may present it. */
  selectable: boolean;
  /** Why it is not selectable. */
  disabledReason?: string;
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Seconds. */
  duration?: number;
  durationLabel?: string;
  sizeLabel?: string;
  /** 0 to 100 */
  bufferingPercent?: number;
  drmWarming?: boolean;
  /** Enough of the file is stored to start presenting. */
  hasEnoughSegments?: boolean;
  stepPhase?: "converting" | "buffering";
  convertPercent?: number;
  convertStageLabel?: string;
  /** Milliseconds since the epoch, like `expiresAt`. */
  addedAt?: number;
  createdAt?: string | number;
  expiresAt?: number;
  /** It will be presented with DRM. */
  isDrm?: boolean;
  /** The stored copy was made with DRM; absent when that is unknown. */
  drmProtected?: boolean;
  /** When its file was last changed, and when its upload was whole. */
  modifiedAt?: number;
  uploadedAt?: number;
  /** Where its file lies, or lay when it was uploaded. Known to the desktop app. */
  folder?: string;
  /** Which cut it is, where that matters. */
  cut?: string;
  /**
   * Its file was exported again since; "likely" if the page can only tell that it can't be read any more. "listed" if the list has
   * the newer one.
   */
  newerExport?: "found" | "likely" | "listed";
  error?: string;
  warning?: string;
  /** Viewers don't see this much of its end, in seconds. */
  missingEndSec?: number;
  assetId?: string;
  mediaPackageChannelId?: string;
  playbackMode?: string;
  isCustomerBucket?: boolean;
  sourceDamType?: typeof DamType.LOCAL;
  sourceAssetId?: string;
  /** The largest distance between two key frames, in seconds. */
  keyframeGapSec?: number;
  subtitle?: string;
  /** The whole second line, where the list has its own. */
  facts?: string[];
  isScreen?: boolean;
  /** A capture without sound, though the presenter hears what they share. */
  isSilent?: boolean;
}

/** One presentable asset at the service. */
export interface DamReference {
  damType: DamType;
  assetId: string;
}
