import { useEffect, useState } from "react";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { atom, sharedStore } from "../../stores/sharedStore";
import { advancePosition, elapsedSeconds, extrapolatePosition } from "./extrapolation";
import { type FrameTime, frameDurationsOf, type ReportedFrameDurations } from "./frameMath";
import { heldPressStamp } from "./playbackPress";
import { recordPositionAt } from "./playbackRecord";
import { playbackRegistry } from "./playbackRegistry";
import { serverNow } from "./serverClock";

export interface RoomPlaybackState extends ReportedFrameDurations {
  roomId: string;
  /** Seconds, like the duration. */
  currentTime: number;
  duration: number;
  isPlaying: boolean;
  isBuffering: boolean;
  isLooping: boolean;
  /** In the presenter's words. */
  sourceType?: string;
}

export interface PlaybackControls {
  play(): unknown;
  pause(): unknown;
  seek(position: number): unknown;
  forward(position?: number): unknown;
  previous(position?: number): unknown;
  loop(on: boolean): unknown;
  /** Freezes a playing buffered file while the pause button is held down. Returns whether it did. */
  pressHold?(): boolean;
  pressRelease?(): void;
}

const nothing = () => {};

export const NOOP_PLAYBACK_CONTROLS: PlaybackControls = {
  play: nothing,
  pause: nothing,
  seek: nothing,
  forward: nothing,
  previous: nothing,
  loop: nothing,
};

interface FilePlaybackState {
  roomId: string;
  isPlaying: boolean;
  isBuffering: boolean;
  controlsDisabled: boolean;
  isLooping: boolean;
  /** Only while the room's record belongs to this kind of player. */
  recordState?: PlaybackRecord["state"];
  record?: PlaybackRecord;
}

export interface BufferedPlaybackState extends FilePlaybackState {
  /** A seek is on its way. */
  isSeeking?: boolean;
  /** A wait that began with a seek. */
  isSeekLoading: boolean;
  ingestPending: boolean;
  /** The picture stands still although the room plays. */
  framesStalled?: boolean;
  /** The browser starts the file only when the viewer taps it. */
  needsGesture?: boolean;
  servedDuration?: number;
  /** The asset that the player has loaded, which lags behind the client's during a source change. */
  playerAssetId?: string;
}

export type RoomPlaybackStates = ReadonlyMap<string, RoomPlaybackState>;

export const roomPlaybackStatesAtom = atom<RoomPlaybackStates>(new Map());

/** A file that is presented in real time. */
export const webrtcFilePlaybackStateAtom = atom<(FilePlaybackState & { duration: number }) | null>(null);
export const webrtcFileControlsAtom = atom(NOOP_PLAYBACK_CONTROLS);

/** A buffered file. */
export const damPlaybackStateAtom = atom<BufferedPlaybackState | null>(null);
export const damDisplayTimeAtom = atom(0);
export const damPlaybackControlsAtom = atom(NOOP_PLAYBACK_CONTROLS);

export const registryTime = (roomId: string): number => playbackRegistry.time[roomId] ?? 0;

export function roomPlaybackTime(roomId: string, record?: PlaybackRecord | null): number {
  const stands = record && record.state !== "playing";
  return stands ? recordPositionAt(record, serverNow()) : registryTime(roomId);
}

const COMPARED = ["duration", "isPlaying", "isBuffering", "isLooping", "sourceType", "roomId"] as const;

function isSameForReaders(a: RoomPlaybackState | null, b: RoomPlaybackState | null): boolean {
  return a === b || (a !== null && b !== null && COMPARED.every((field) => a[field] === b[field]));
}

/** Does not follow the position: it changes several times a second. */
export function useRoomPlaybackState(roomId: string | null | undefined): RoomPlaybackState | null {
  const read = () => (roomId && sharedStore.get(roomPlaybackStatesAtom).get(roomId)) || null;
  const [state, setState] = useState(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `read` follows the room
  useEffect(() => {
    const follow = () => setState((held) => (isSameForReaders(held, read()) ? held : read()));
    follow();
    return sharedStore.sub(roomPlaybackStatesAtom, follow);
  }, [roomId]);
  return state?.roomId === roomId ? state : null;
}

export function echoedPlaybackState(
  roomId: string,
  fallback: { currentTime: number; isPlaying: boolean },
  { duration, isLooping }: { duration?: number; isLooping?: boolean } = {},
): { currentTime: number; isPlaying: boolean } {
  const now = serverNow();
  const echo = playbackRegistry.latestEcho[roomId] ?? { ...fallback, updatedAt: now };
  const currentTime = extrapolatePosition({
    pos: echo.currentTime,
    playing: echo.isPlaying,
    stampedAt: echo.updatedAt,
    now,
    duration,
    loop: isLooping,
    clampPaused: true,
  });
  return { currentTime, isPlaying: echo.isPlaying };
}

const positive = (value: number | null | undefined) => (value && value > 0 ? value : null);

export function displayedFrameOf(roomId: string): (FrameTime & { fps: number | null }) | null {
  const pts = playbackRegistry.getDisplayedPTS[roomId]?.();
  if (typeof pts !== "number" || !Number.isFinite(pts)) return null;
  return { pts, fps: positive(playbackRegistry.getDisplayedFps[roomId]?.()) };
}

/** The frame that was on screen when the control was pressed, or else the one that is now. */
export function pressedFrameOf(roomId: string): (FrameTime & { fps: number | null }) | null {
  const stamp = heldPressStamp();
  const frame = stamp === null ? null : playbackRegistry.displayedFrames[roomId]?.frameAtPress(stamp);
  if (frame && Number.isFinite(frame.pts)) return { pts: frame.pts, fps: positive(frame.fps) };
  return displayedFrameOf(roomId);
}

export function getCurrentPlaybackPosition(roomId: string): number | null {
  const shown = playbackRegistry.getDisplayedPTS[roomId]?.() ?? playbackRegistry.getPTS[roomId]?.();
  if (shown != null) return shown;
  const echo = playbackRegistry.latestEcho[roomId];
  if (!echo) return null;
  const { currentTime } = echoedPlaybackState(roomId, echo, {
    duration: playbackRegistry.duration[roomId],
    isLooping: sharedStore.get(roomPlaybackStatesAtom).get(roomId)?.isLooping,
  });
  return currentTime;
}

/** As its presenter publishes it and as the response to a watch request carries it. */
export interface PlaybackSnapshot {
  roomId?: string;
  currentTime?: number;
  duration?: number;
  isPlaying?: boolean;
  isLooping?: boolean;
  sourceType?: string;
  /** Milliseconds of the service's clock. */
  updatedAt?: number;
  /** Published by a browser, which reports the end of its file. */
  webPublisher?: boolean;
  frameDurationNext?: number;
  frameDurationPrev?: number;
}

function timeOfSnapshot(snapshot: PlaybackSnapshot): number {
  const { currentTime = 0, duration, isPlaying = false, isLooping, updatedAt, webPublisher } = snapshot;
  const now = serverNow();
  if (webPublisher) {
    return extrapolatePosition({
      pos: currentTime,
      playing: isPlaying,
      stampedAt: updatedAt ?? now,
      now,
      duration,
      loop: isLooping,
      clampPaused: true,
    });
  }
  return updatedAt && isPlaying ? advancePosition(currentTime, elapsedSeconds(updatedAt, now)) : currentTime;
}

export function setRoomPlaybackState(state: RoomPlaybackState): void {
  sharedStore.set(roomPlaybackStatesAtom, (held) => new Map(held).set(state.roomId, state));
}

export function clearRoomPlayback(roomId: string): void {
  playbackRegistry.clear(roomId);
  const rest = new Map(sharedStore.get(roomPlaybackStatesAtom));
  if (rest.delete(roomId)) sharedStore.set(roomPlaybackStatesAtom, rest);
}

export function publishPlaybackState(snapshot: PlaybackSnapshot): void {
  const { roomId, duration = 0, isPlaying = false, isLooping = false, sourceType } = snapshot;
  if (!roomId) return;
  const currentTime = timeOfSnapshot(snapshot);
  playbackRegistry.time[roomId] = currentTime;
  playbackRegistry.duration[roomId] = duration;
  setRoomPlaybackState({
    roomId,
    currentTime,
    duration,
    isPlaying,
    isBuffering: false,
    isLooping,
    sourceType,
    ...frameDurationsOf(snapshot),
  });
}
