import type { StageState } from "../../stores/meetingRoomState";
import type { Buffering } from "./stageSource";

export interface StageFacts {
  /** A notice stands in place of the video, for a reason that waiting will not change. */
  isBlocked: boolean;
  /** The video is unavailable: all attempts failed, or it may not be shown unprotected. */
  hasFailed: boolean;
  hasPicture: boolean;
  buffering: Buffering | null;
}

export function decideStageState({ isBlocked, hasFailed, hasPicture, buffering }: StageFacts): StageState {
  if (isBlocked) return "blocked";
  if (hasFailed) return "stalled";
  if (!hasPicture) return "loading";
  if (!buffering) return "playing";
  return buffering.isSeeking ? "seeking" : "stalled";
}
