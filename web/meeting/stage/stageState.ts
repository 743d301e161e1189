import { useEffect } from "react";
import { type StageNoticeKind, type StageState, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import type { Buffering } from "./stageSource";

export interface StageFacts {
  /** A notice stands in place of the video, for a reason that waiting will not change. */
  isBlocked: boolean;
  /** The video is unavailable: all attempts failed, or it may not be shown unprotected. */
  hasFailed: boolean;
  hasPicture: boolean;
  buffering: Buffering | null;
  needsGesture?: boolean;
}

export function decideStageState(facts: StageFacts): StageState {
  const { isBlocked, hasFailed, hasPicture, buffering, needsGesture } = facts;
  if (isBlocked) return "blocked";
  if (hasFailed) return "stalled";
  if (!hasPicture) return "loading";
  if (!buffering) return needsGesture ? "stalled" : "playing";
  return buffering.isSeeking ? "seeking" : "stalled";
}

interface StageWaits {
  /** The loading picture says enough. */
  showLoading?: boolean;
  /** Of a file in real time. */
  webrtcBuffering?: boolean;
  damBufferingReason?: "segment" | "ingest" | null;
  damViewBuffering?: boolean;
  framesStalled?: boolean;
}

/** Whether the picture is there, but doesn't advance. */
export function shouldShowStageBuffering(waits: StageWaits): boolean {
  const { showLoading, webrtcBuffering, damBufferingReason, damViewBuffering, framesStalled } = waits;
  if (showLoading) return false;
  return Boolean(webrtcBuffering || damBufferingReason || damViewBuffering || framesStalled);
}

/** Publishes the stage's state for the page's reports. */
export function useStageState(roomId: string, state: StageState, notice: StageNoticeKind | undefined): void {
  useEffect(() => {
    sharedStore.set(stageStateAtom, { roomId, state, notice });
  }, [roomId, state, notice]);
  useEffect(() => () => sharedStore.set(stageStateAtom, null), []);
}
