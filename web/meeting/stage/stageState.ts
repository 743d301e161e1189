import type { StageState } from "../../stores/meetingRoomState";

export interface StageFacts {
  /** A notice stands in place of the video, for a reason that waiting will not change. */
  isBlocked: boolean;
  /** The video is unavailable: all attempts failed, or it may not be shown unprotected. */
  hasFailed: boolean;
  hasPicture: boolean;
  isStalled: boolean;
}

export function decideStageState({ isBlocked, hasFailed, hasPicture, isStalled }: StageFacts): StageState {
  if (isBlocked) return "blocked";
  if (hasFailed) return "stalled";
  if (!hasPicture) return "loading";
  return isStalled ? "stalled" : "playing";
}
