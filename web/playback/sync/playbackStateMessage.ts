import type { EnginePlayback } from "../../../src/shared/streamingStatus";
import type { WebrtcPlaybackState } from "../../realtime/events/streams";
import { connectedSocket } from "../../realtime/socket";
import { elapsedSeconds } from "./extrapolation";
import { validFrameDuration } from "./frameMath";
import { serverNow } from "./serverClock";

export const PLAYBACK_STATE_EVENT = "webrtc-playback-state";

const POSITION_TOLERANCE_SECONDS = 0.25;
const DURATION_TOLERANCE_SECONDS = 0.001;

/** Where a publisher's player of a real-time file stands. Times are seconds. */
export interface PublishedPlayback {
  roomId: string;
  currentTime: number;
  duration: number;
  isPlaying: boolean;
  isLooping: boolean;
  sourceType: string;
}

export interface EmittedPlaybackState {
  state: PublishedPlayback;
  /** Milliseconds of the local clock. */
  at: number;
}

/** The durations of the frames around the position, where the player knows them exactly. */
export function exactFrameDurations(playback: EnginePlayback): { next: number | null; prev: number | null } {
  const { frameDurationExact, frameDurationNextExact, frameDurationPrevExact } = playback;
  return {
    next:
      (frameDurationNextExact ?? frameDurationExact) ? validFrameDuration(playback.frameDurationNext) : null,
    prev:
      (frameDurationPrevExact ?? frameDurationExact) ? validFrameDuration(playback.frameDurationPrev) : null,
  };
}

/** Null while the player knows no duration. */
export function publishedPlaybackOf(
  roomId: string,
  playback: EnginePlayback | null,
): PublishedPlayback | null {
  if (playback?.duration === undefined) return null;
  const { currentTime = 0, duration, isPlaying = false, isLooping = false } = playback;
  return { roomId, currentTime, duration, isPlaying, isLooping, sourceType: "file" };
}

export function playbackStateMessage(
  state: PublishedPlayback,
  fileId: string | null,
  { next, prev }: { next?: number | null; prev?: number | null } = {},
): WebrtcPlaybackState {
  return {
    ...state,
    updatedAt: serverNow(),
    ...(fileId && { fileId }),
    ...(next && { frameDurationNext: next }),
    ...(prev && { frameDurationPrev: prev }),
  };
}

/** Tells the room to drop its playback state. Not after an outage: by then it can show another device's file. */
export const clearPlaybackState = (roomId: string): void =>
  void connectedSocket()?.emit(PLAYBACK_STATE_EVENT, { cleared: true, roomId });

/** Whether a state says nothing that viewers couldn't work out from the last one. */
export function isRedundantPlaybackState(
  last: EmittedPlaybackState | null,
  next: PublishedPlayback,
  nowMs: number,
): boolean {
  if (!last) return false;
  const { state, at } = last;
  const fields = ["roomId", "isPlaying", "isLooping", "sourceType"] as const;
  if (fields.some((field) => state[field] !== next[field])) return false;
  if (Math.abs(state.duration - next.duration) > DURATION_TOLERANCE_SECONDS) return false;
  const reached = state.currentTime + (state.isPlaying ? elapsedSeconds(at, nowMs) : 0);
  const isPastEnd = state.duration > 0 && reached > state.duration;
  if (isPastEnd && state.isLooping) return false;
  return Math.abs(next.currentTime - (isPastEnd ? state.duration : reached)) <= POSITION_TOLERANCE_SECONDS;
}
