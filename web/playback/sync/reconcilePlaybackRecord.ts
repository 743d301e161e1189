import { isFiniteNumber, isPositiveNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import type { EngineAction } from "./extrapolation";
import { clampBeforeEnd, DEFAULT_FRAME_DURATION } from "./frameMath";
import type { PauseFrameFacts } from "./pause/pausePositionTracker";
import { recordPositionAt, servicePositionAt } from "./playbackRecord";
import type { ControlBody } from "./playbackRecordChannel";

/** An anchor further than this from where the previous record would have been is a jump. */
const JUMP_SECONDS = 0.3;
/** A jump this close to what the player itself sent is its own. */
const OWN_POSITION_SECONDS = 0.05;
/** A real-time viewer pauses on the frame it sees, which is up to this far behind the presenter. */
const SOFT_PAUSE_SECONDS = 2;

const SYNC_TOLERANCE_SECONDS = {
  record: { playing: 0.35, paused: 0.1 },
  "hls-remote": { playing: 1, paused: 0.1 },
};

export interface PlaybackIntent {
  play: boolean;
  loop: boolean;
}

/** The room's record as one player sees it. Positions are file time. */
export interface Echo {
  intent: PlaybackIntent;
  videoTime: number;
  /** Server time at which the echo was built. */
  updatedAt: number;
  /** Absent when the player already matches the record. */
  action?: EngineAction;
  isLooping?: boolean;
  pauseAfterSeek?: boolean;
  /** Nobody has sought: the room went back to where a player had waited. */
  reanchor?: boolean;
  elementTime?: number;
  /** The element has data at `videoTime`. */
  buffered?: boolean;
  /** Server time; present only when the clock is synchronised. */
  now?: number;
  reason?: "visibility";
  pauseFrame?: PauseFrameFacts;
  fullUpdate: true;
}

export interface LocalView {
  intentPlay: boolean;
  seekOpen: boolean;
  seekTarget: number | null;
  /** What this player last sent as a seek or re-anchor, and as a pause. */
  selfAnchorPos?: number | null;
  selfPausePos?: number | null;
  /** The frame on screen of a real-time file. */
  displayedPos?: number | null;
}

export interface ReconcileOptions extends Pick<Echo, "elementTime" | "buffered" | "reason"> {
  atEnd?: boolean;
  synced?: boolean;
  frame?: PauseFrameFacts;
}

/** Decides what a record asks of this player: above all, whether it jumps or only confirms the player. */
export function reconcilePlaybackRecord(
  record: PlaybackRecord,
  previous: PlaybackRecord | null,
  local: LocalView,
  now: number,
  { elementTime, buffered, atEnd, reason, synced = true, frame }: ReconcileOptions = {},
): Echo {
  const videoTime = recordPositionAt(record, now);
  const { jump, jumped } = measureJump(record, previous, local);
  // Playing an element that has reached the end would restart it.
  const play = record.state === "playing" && (record.loop || !atEnd || jumped);

  const chooseAction = (): EngineAction | undefined => {
    const isAnchor = (position?: number | null) => isWithin(position, record.anchorPos, OWN_POSITION_SECONDS);
    const seekTarget = local.seekOpen ? local.seekTarget : null;
    if (record.state === "stalled" || record.state === "ended") {
      return local.seekOpen && !local.intentPlay ? undefined : "pause";
    }
    if (jumped) {
      if (record.state === "paused" && isAnchor(local.selfPausePos))
        return local.seekOpen ? undefined : "pause";
      return isAnchor(seekTarget) || isAnchor(local.selfAnchorPos) ? undefined : "seek";
    }
    if (jump === null && seekTarget !== null && !isWithin(seekTarget, videoTime, JUMP_SECONDS)) return "seek";
    if (play !== local.intentPlay) return play ? "play" : "pause";
    return !play && jump !== null && jump > 0 && !local.seekOpen ? "pause" : undefined;
  };
  const action = chooseAction();

  return {
    intent: { play, loop: record.loop },
    videoTime,
    updatedAt: now,
    action,
    isLooping: record.loop,
    ...(action === "seek" && !play && { pauseAfterSeek: true }),
    ...(action === "seek" && record.anchorAuto && { reanchor: true }),
    elementTime,
    buffered,
    ...(synced && { now }),
    reason,
    ...(frame && record.state === "paused" && { pauseFrame: { ...frame } }),
    fullUpdate: true,
  };
}

const isWithin = (a: number | null | undefined, b: number, tolerance: number) =>
  a != null && Math.abs(a - b) <= tolerance;

/** `jump` is null when the two records cannot be compared. */
function measureJump(record: PlaybackRecord, previous: PlaybackRecord | null, { displayedPos }: LocalView) {
  if (previous?.epoch !== record.epoch || previous.assetId !== record.assetId) {
    return { jump: null, jumped: false };
  }
  // The service anchors a loop that is switched on or off where it takes the room to be.
  const positionAt = record.loop === previous.loop ? recordPositionAt : servicePositionAt;
  const continued = positionAt(previous, record.anchorServerMs);
  const jump = loopAwareDistance(record.anchorPos, continued, record.loop, record.duration);
  const lag = continued - record.anchorPos;
  const isSoftPause =
    record.pipe === "webrtc" &&
    previous.state === "playing" &&
    record.state === "paused" &&
    ((lag >= 0 && lag <= SOFT_PAUSE_SECONDS) || isWithin(displayedPos, record.anchorPos, SOFT_PAUSE_SECONDS));
  return { jump, jumped: jump > JUMP_SECONDS && !isSoftPause };
}

/** The shorter way round when the file loops. */
export function loopAwareDistance(a: number, b: number, loop: boolean, duration?: number | null): number {
  const distance = Math.abs(a - b);
  if (!loop || !isPositiveNumber(duration)) return distance;
  return Math.min(distance % duration, duration - (distance % duration));
}

export const exceedsSyncTolerance = (
  kind: keyof typeof SYNC_TOLERANCE_SECONDS,
  distance: number,
  playing: boolean,
): boolean => distance > SYNC_TOLERANCE_SECONDS[kind][playing ? "playing" : "paused"];

export interface SimplePlayerState {
  currentTime: number;
  isPlaying: boolean;
  loop: boolean;
}

export interface PlayerDiff {
  action: EngineAction | null;
  position: number | null;
  /** Present only when the player's loop flag must change. */
  loop?: boolean;
}

/** Says what a presenter's own player, which has no engine, must do to follow the record. */
export function diffRecordAgainstPlayer(
  record: PlaybackRecord,
  player: SimplePlayerState,
  now: number,
): PlayerDiff {
  const none: PlayerDiff = {
    action: null,
    position: null,
    ...(record.loop !== player.loop && { loop: record.loop }),
  };
  const position = recordPositionAt(record, now);
  if (record.state === "stalled") return none;
  if (record.state === "ended") {
    const isOff = exceedsSyncTolerance("record", Math.abs(player.currentTime - position), false);
    return player.isPlaying || isOff ? { ...none, action: "pause", position } : none;
  }
  const playing = record.state === "playing";
  const distance = loopAwareDistance(player.currentTime, position, record.loop, record.duration);
  const isOff = exceedsSyncTolerance("record", distance, playing);
  if (playing !== player.isPlaying) {
    return { ...none, action: playing ? "play" : "pause", position: isOff ? position : null };
  }
  return isOff ? { ...none, action: "seek", position } : none;
}

/** Like `diffRecordAgainstPlayer`, but never sends the player past its last frame. */
export function diffRecordAgainstPlayerClamped(
  record: PlaybackRecord,
  player: SimplePlayerState,
  now: number,
  frameDuration = DEFAULT_FRAME_DURATION,
): PlayerDiff {
  const diff = diffRecordAgainstPlayer(record, player, now);
  if (diff.position === null) return diff;
  return { ...diff, position: clampBeforeEnd(diff.position, record.duration, frameDuration) };
}

export type PlaybackControl = "play" | "pause" | "forward" | "backward" | "seek" | "loop";

export function buildPlaybackCommand(
  control: PlaybackControl,
  position: number | null | undefined,
  loop: boolean,
  pauseFrame?: { pauseAtFileTime: number; fileFrame?: number } | null,
): ControlBody {
  const fileTime = isFiniteNumber(position) ? Math.max(0, position) : undefined;
  const pause: ControlBody = {
    action: "pause",
    ...(fileTime !== undefined && { pauseAtFileTime: fileTime }),
  };
  switch (control) {
    case "play":
      return { action: "play" };
    case "pause": {
      const { pauseAtFileTime, fileFrame = -1 } = pauseFrame ?? {};
      if (!isFiniteNumber(pauseAtFileTime) || pauseAtFileTime < 0) return pause;
      const isFrameIndex = Number.isSafeInteger(fileFrame) && fileFrame >= 0;
      return { action: "pause", pauseAtFileTime, ...(isFrameIndex && { fileFrame }) };
    }
    case "forward":
    case "backward":
      return { ...pause, step: control };
    case "seek":
      return { action: "seek", position: fileTime ?? 0 };
    case "loop":
      return { action: "loop", loop };
  }
}
