import type { PlaybackRecord } from "../../realtime/events/playback";
import { type FrameTime, pauseTargetOfFrame } from "../sync/frameMath";
import { heldPressStamp } from "../sync/playbackPress";
import { recordPositionAt } from "../sync/playbackRecord";
import type { ControlBody } from "../sync/playbackRecordChannel";
import { playbackRegistry } from "../sync/playbackRegistry";
import type { WebRtcPlayerAdapter } from "../sync/playerAdapter";
import { buildPlaybackCommand, loopAwareDistance } from "../sync/reconcilePlaybackRecord";

/** A frame's callback can come this long after the frame was on screen. */
const FRAME_LOG_WAIT_MS = 120;
/** Live video trails the room by its latency, which is never as long. */
const MAX_LATENCY_SECONDS = 2;
const SAME_FRAME_SECONDS = 0.02;

type FrameReader = Pick<WebRtcPlayerAdapter, "currentFrame">;

/** The frame that was on screen when the control was pressed, or else the one that is now. */
export async function findPressedFrame(
  roomId: string,
  adapter: FrameReader | null,
): Promise<FrameTime | null> {
  const log = playbackRegistry.displayedFrames[roomId];
  const stamp = heldPressStamp();
  const found = (source: string, frame: FrameTime | null) => {
    const outcome = frame ? `@ ${frame.pts.toFixed(3)} s` : "— timeline fallback";
    console.debug(`[webrtc pause] pressed frame via ${source} ${outcome}`);
    return frame && { pts: frame.pts, fps: frame.fps };
  };

  if (log && stamp !== null) {
    const pressed = log.frameAtPress(stamp);
    if (pressed) return found("frameAtPress", pressed);
    await log.waitPast(stamp, FRAME_LOG_WAIT_MS);
    const logged = log.at(stamp);
    if (logged) return found("log.at", logged);
  }
  const current = adapter?.currentFrame();
  if (current) return found("currentFrame", current);
  if (!log) return found("no log", null);
  return found(stamp === null ? "no recent press" : "no logged frame", null);
}

interface RoomAtPress {
  record: PlaybackRecord;
  serverMs: number;
}

/**
 * Live video can show this time at the press. It trails the room by more than its latency when the presenter's computer is
 * too busy to play the film at its speed. What the room hasn't played since it last jumped is from before a seek.
 */
function isShownAt({ record, serverMs }: RoomAtPress, time: number): boolean {
  const { loop, duration, state, rate, anchorServerMs } = record;
  const position = recordPositionAt(record, serverMs);
  if (loopAwareDistance(time, position, loop, duration) <= MAX_LATENCY_SECONDS) return true;
  const playedSeconds = state === "playing" ? (rate * (serverMs - anchorServerMs)) / 1000 : 0;
  const lag = position - time;
  const loopedLag = loop && duration && lag < 0 ? lag + duration : lag;
  return loopedLag >= 0 && loopedLag <= playedSeconds;
}

/** `videoTime` is this page's own idea of the position. Without a record, `room` is null. */
export function pauseCommandFromPressedFrame(
  frame: FrameTime | null,
  videoTime: number,
  room: RoomAtPress | null,
): ControlBody {
  const isFrameShown =
    frame && (room ? isShownAt(room, frame.pts) : !(Math.abs(frame.pts - videoTime) > MAX_LATENCY_SECONDS));
  if (isFrameShown) return buildPlaybackCommand("pause", videoTime, false, pauseTargetOfFrame(frame));
  if (room && !isShownAt(room, videoTime)) return { action: "pause" };
  return buildPlaybackCommand("pause", videoTime, false);
}

/** The picture of the recent press, unless the room has paused on another frame. */
export function pressedOverlayImage(roomId: string, pausedAt: number | null): HTMLCanvasElement | null {
  const stamp = heldPressStamp();
  const pressed = stamp === null ? null : playbackRegistry.displayedFrames[roomId]?.pressImage(stamp);
  if (!pressed || Math.abs(pressed.pts - (pausedAt ?? pressed.pts)) > SAME_FRAME_SECONDS) return null;
  return pressed.image;
}
