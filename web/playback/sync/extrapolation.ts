import { isPositiveNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { PlaybackCommand } from "../../stores/vocabulary";
import { recordPositionAt } from "./playbackRecord";
import { serverNow } from "./serverClock";

export const elapsedSeconds = (stampMs: number, nowMs: number): number =>
  Math.max(0, (nowMs - stampMs) / 1000);

interface Bounds {
  duration?: number | null;
  loop?: boolean;
}

export function advancePosition(position: number, elapsed: number, { duration, loop }: Bounds = {}): number {
  const reached = position + elapsed;
  if (!isPositiveNumber(duration)) return Math.max(0, reached);
  const bounded = loop ? reached - Math.floor(reached / duration) * duration : Math.min(reached, duration);
  return Math.max(0, bounded);
}

interface ReportedPosition extends Bounds {
  pos: number;
  playing: boolean;
  /** Milliseconds of the same clock as `now`. */
  stampedAt: number;
  now: number;
  /** Keeps a paused position within the file. */
  clampPaused?: boolean;
}

export function extrapolatePosition(report: ReportedPosition): number {
  const { pos, playing, stampedAt, now, duration, clampPaused } = report;
  if (playing) return advancePosition(pos, elapsedSeconds(stampedAt, now), report);
  if (!clampPaused) return pos;
  return Math.max(0, isPositiveNumber(duration) ? Math.min(pos, duration) : pos);
}

export type EngineAction = "play" | "pause" | "seek";

export function engineActionOf(command: string | null | undefined): EngineAction | undefined {
  switch (command) {
    case PlaybackCommand.PLAY:
    case PlaybackCommand.PAUSE:
      return command;
    case PlaybackCommand.SEEK:
    case PlaybackCommand.FORWARD:
    case PlaybackCommand.BACKWARD:
      return "seek";
    default:
      return undefined;
  }
}

export interface ReportedPlayback {
  action?: EngineAction;
  videoTime: number;
  updatedAt: number;
  now: number;
  duration?: number | null;
  isLooping?: boolean;
  pauseAfterSeek?: boolean;
  /** The position is that of a seek which a growing playlist has yet to reach. */
  hasLocalPlaylistPosition?: boolean;
}

/** Brings a reported state to the present; one that does not move stays as it was reported. */
export function extrapolatePlaybackState(report: ReportedPlayback): { videoTime: number; updatedAt: number } {
  const { action, videoTime, updatedAt, now, duration, isLooping } = report;
  const isPaused = !action || action === "pause" || (action === "seek" && report.pauseAfterSeek);
  const stands = isPaused || report.hasLocalPlaylistPosition || updatedAt <= 0;
  if (stands) return { videoTime, updatedAt };
  const pos = extrapolatePosition({
    pos: videoTime,
    playing: true,
    stampedAt: updatedAt,
    now,
    duration,
    loop: isLooping,
  });
  return { videoTime: pos, updatedAt: now };
}

/** What a file's viewing client knows of its playback without a record. */
export interface ReportingClient {
  getDAMStreamData(): {
    action?: string | null;
    videoTime?: number | null;
    updatedAt?: number | null;
    isLooping?: boolean | null;
  };
  getDuration(): number;
}

export function positionFromRecord(
  record: PlaybackRecord | null | undefined,
  client: ReportingClient,
): { position: number; playing: boolean } {
  const now = serverNow();
  if (record) return { position: recordPositionAt(record, now), playing: record.state === "playing" };
  const data = client.getDAMStreamData();
  const action = engineActionOf(data.action);
  const { videoTime } = extrapolatePlaybackState({
    action,
    videoTime: data.videoTime ?? 0,
    updatedAt: data.updatedAt ?? 0,
    now,
    duration: client.getDuration(),
    isLooping: data.isLooping ?? false,
  });
  return { position: videoTime, playing: action === "play" };
}
