import type { StageState } from "../../stores/meetingRoomState";

export interface StageFacts {
  /** A notice stands in place of the picture, for a reason that waiting will not change. */
  isBlocked: boolean;
  /** The picture cannot be had: all attempts failed, or it may not be shown as it comes. */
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
