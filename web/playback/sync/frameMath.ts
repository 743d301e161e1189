import { clamp, isPositiveNumber } from "../../lib/numbers";

export const DEFAULT_FRAME_DURATION = 1 / 30;

/** A time stored a hair before a frame's start still belongs to that frame. */
const BOUNDARY_BIAS_FRAMES = 0.01;
/** Moves a frame's start clear of the frame before. */
const UNKNOWN_FPS_NUDGE_SECONDS = 0.001;
const SHORTEST_FRAME = 1 / 240;
/** Players that play report the end in a file's last second, and stop. */
const PLAYING_END_MARGIN_SECONDS = 1;
/** Half a frame at 60 fps: a player at rest can show any frame, but none at the duration itself. */
const RESTING_END_MARGIN_SECONDS = 1 / 120;
const LONGEST_FRAME = 1;
const HALF_FRAME_SLACK_SECONDS = 0.001;

/** Of the frames around `at`, in seconds, as the presenter measured them. */
export interface FrameDurations {
  at: number;
  next?: number | null;
  prev?: number | null;
}

export interface FrameTime {
  pts: number;
  fps?: number | null;
}

const isFrameTime = (pts: number, fps: number) =>
  Number.isFinite(pts) && pts >= 0 && Number.isFinite(fps) && fps > 0;

export const frameIndexAt = (pts: number, fps: number): number | null =>
  isFrameTime(pts, fps) ? Math.round(pts * fps) : null;

export const frameIndexFloor = (pts: number, fps: number): number | null =>
  isFrameTime(pts, fps) ? Math.max(0, Math.floor(pts * fps + BOUNDARY_BIAS_FRAMES)) : null;

export const frameCenterOfIndex = (index: number, fps: number): number => (index + 0.5) / fps;

/** The middle of the frame at `time`, on which browsers agree. Null for a time that no file has. */
export function frameCenterFromTime(time: number, fps: number | null | undefined): number | null {
  if (!Number.isFinite(time) || time < 0) return null;
  const index = fps ? frameIndexFloor(time, fps) : null;
  return fps && index !== null ? frameCenterOfIndex(index, fps) : time + UNKNOWN_FPS_NUDGE_SECONDS;
}

/** A time that gives the frame at `time` whether a reader rounds to frames or cuts off, which the middle doesn't. */
export function frameTimeForReaders(time: number, fps: number | null | undefined): number {
  const index = fps ? frameIndexFloor(time, fps) : null;
  return fps && index !== null ? (index + 0.25) / fps : time;
}

/** The middle of the frame that lies `steps` from the one at `time`: a frame's edges belong to two. */
export function frameCenterAfter(time: number, steps: number, fps: number, duration: number): number {
  const lastFrame = Math.max(0, Math.round(duration * fps) - 1);
  return frameCenterOfIndex(clamp((frameIndexFloor(time, fps) ?? 0) + steps, 0, lastFrame), fps);
}

/** The last position of a file that still shows a frame: the middle of its last one. */
export function clampBeforeEnd(
  position: number,
  duration: number | null | undefined,
  frameDuration: number,
): number {
  return isPositiveNumber(duration) ? clamp(position, 0, duration - frameDuration / 2) : position;
}

/** The latest position that a seek bar offers. */
export const latestSeekPosition = (duration: number, isPlaying: boolean): number =>
  Math.max(0, duration - (isPlaying ? PLAYING_END_MARGIN_SECONDS : RESTING_END_MARGIN_SECONDS));

export function validFrameDuration(value: unknown): number | null {
  return typeof value === "number" && value >= SHORTEST_FRAME && value <= LONGEST_FRAME ? value : null;
}

export const frameDurationFromFps = (fps: number | null | undefined): number =>
  isPositiveNumber(fps) ? 1 / fps : DEFAULT_FRAME_DURATION;

export function isWithinHalfFrame(
  a: number,
  b: number,
  { next, prev }: Pick<FrameDurations, "next" | "prev">,
  fallback: number | null = null,
): boolean {
  const duration = validFrameDuration(a >= b ? next : prev) ?? fallback;
  return duration !== null && Math.abs(a - b) <= duration / 2 + HALF_FRAME_SLACK_SECONDS;
}

/** Null when the known durations belong to another frame, unless they are wanted anyway. */
export function frameStepDuration(
  durations: FrameDurations | null,
  time: number,
  direction: "forward" | "backward",
  force: boolean,
): number | null {
  const step = validFrameDuration(direction === "forward" ? durations?.next : durations?.prev);
  if (!durations || step === null) return null;
  return force || isWithinHalfFrame(time, durations.at, durations, step) ? step : null;
}

export interface ReportedFrameDurations {
  frameDurationNext?: number;
  frameDurationPrev?: number;
  frameDurationsAt?: number;
}

export function frameDurationsOf(snapshot: {
  currentTime?: unknown;
  frameDurationNext?: unknown;
  frameDurationPrev?: unknown;
}): ReportedFrameDurations {
  const next = validFrameDuration(snapshot.frameDurationNext);
  const prev = validFrameDuration(snapshot.frameDurationPrev);
  const at = snapshot.currentTime;
  if ((next === null && prev === null) || typeof at !== "number" || !Number.isFinite(at)) return {};
  return {
    ...(next !== null && { frameDurationNext: next }),
    ...(prev !== null && { frameDurationPrev: prev }),
    frameDurationsAt: at,
  };
}

export function readFrameDurations(state: ReportedFrameDurations | null | undefined): FrameDurations | null {
  if (state?.frameDurationsAt === undefined) return null;
  return { at: state.frameDurationsAt, next: state.frameDurationNext, prev: state.frameDurationPrev };
}

/** What a pause command says of the frame to stop at. */
export function pauseTargetOfFrame(
  frame: FrameTime | null | undefined,
): { pauseAtFileTime: number; fileFrame?: number } | null {
  if (!frame || !Number.isFinite(frame.pts) || frame.pts < 0) return null;
  const fileFrame = frame.fps ? frameIndexAt(frame.pts, frame.fps) : null;
  return { pauseAtFileTime: frame.pts, ...(fileFrame !== null && { fileFrame }) };
}

/** The new duration, or undefined when the current one stays. */
export function acceptDurationUpdate(
  current: number | null | undefined,
  candidate: unknown,
  final: boolean,
): number | undefined {
  if (!isPositiveNumber(candidate)) return undefined;
  return !isPositiveNumber(current) || (final && candidate !== current) ? candidate : undefined;
}
