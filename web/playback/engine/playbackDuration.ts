import { isPositiveNumber } from "../../lib/numbers";
import type { MediaPackageItem } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";

/** An element that is longer than this beyond its file holds padding, not picture. */
const MAX_OVERHANG_SECONDS = 0.5;

interface DurationSources {
  damType?: string;
  assetId?: string;
  isVODMode: boolean;
  serverDuration?: number;
  /** What a finished MediaPackage channel serves. */
  servedDuration?: number;
  videoDuration: number;
  mpPlaylist: readonly MediaPackageItem[];
}

/** The duration that a buffered file's controls show, in seconds; 0 while it is unknown. */
export function resolvePlaybackDuration(sources: DurationSources): number {
  const { isVODMode, serverDuration = 0, servedDuration = 0 } = sources;
  const video = isPositiveNumber(sources.videoDuration) ? sources.videoDuration : 0;
  if (sources.damType === DamType.MEDIAPACKAGE) {
    if (isVODMode) return servedDuration || serverDuration || video;
    const queued = sources.mpPlaylist.find(({ channelId }) => channelId === sources.assetId);
    return Math.max(serverDuration || queued?.duration || queued?.hlsDuration || 0, video);
  }
  const element = serverDuration > 0 ? Math.min(video, serverDuration + MAX_OVERHANG_SECONDS) : video;
  return isVODMode && element > 0 ? element : Math.max(serverDuration, element);
}
