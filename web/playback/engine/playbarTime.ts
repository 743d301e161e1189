import { localPlaylistMapping, type ProgressiveAnchor, toAssetTime } from "../sync/timeMapping";

/** An element this close to 0 while the room is further on has not been positioned yet. */
const UNPOSITIONED_SECONDS = 0.5;

export interface PlaybarInput {
  seekTarget: number | null;
  deferredPlaybarSeek: number | null;
  progressiveAnchor: ProgressiveAnchor | null;
  vodMode: boolean;
  /** In player time. */
  video: { currentTime: number; duration: number };
  /** The room's position. */
  videoTime: number;
}

/** The file time that the seek bar shows. */
export function computePlaybarTime(input: PlaybarInput): number {
  const { progressiveAnchor: anchor, video, videoTime } = input;
  const pending = input.seekTarget ?? input.deferredPlaybarSeek;
  if (pending !== null) return pending;
  if (input.vodMode) return video.currentTime;
  if (anchor) {
    return Math.max(
      0,
      toAssetTime(localPlaylistMapping(anchor.seekTime, anchor.localPos), video.currentTime),
    );
  }
  if (!(video.duration > 0) || videoTime > video.duration) return videoTime;
  const isUnpositioned =
    video.currentTime < UNPOSITIONED_SECONDS &&
    videoTime > UNPOSITIONED_SECONDS &&
    videoTime < video.duration - UNPOSITIONED_SECONDS;
  return isUnpositioned ? videoTime : video.currentTime;
}

/** Like `computePlaybarTime`, but the time stands still with a picture that has stalled. */
export function computeDisplayView(
  input: PlaybarInput,
  { framesStalled, lastLiveDisplayTime }: { framesStalled: boolean; lastLiveDisplayTime: number | null },
): { display: number; isSeeking: boolean } {
  const isSeeking = input.seekTarget !== null || input.deferredPlaybarSeek !== null;
  const held = framesStalled && !isSeeking ? lastLiveDisplayTime : null;
  return { display: held ?? computePlaybarTime(input), isSeeking };
}
