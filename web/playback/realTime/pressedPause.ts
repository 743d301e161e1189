import { isFiniteNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { type FrameTime, pauseTargetOfFrame } from "../sync/frameMath";
import { heldPressStamp } from "../sync/playbackPress";
import type { ControlBody } from "../sync/playbackRecordChannel";
import { playbackRegistry } from "../sync/playbackRegistry";
import type { WebRtcPlayerAdapter } from "../sync/playerAdapter";
import { buildPlaybackCommand, loopAwareDistance } from "../sync/reconcilePlaybackRecord";

/** A frame's callback can come this long after the frame was on screen. */
const FRAME_LOG_WAIT_MS = 120;
/** Live video is never this far behind the room: such a frame is from before a seek. */
const MAX_FRAME_LAG_SECONDS = 2;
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

/** `videoTime` is this page's own idea of the position, `recordPosition` the room's at the press. */
export function pauseCommandFromPressedFrame(
  frame: FrameTime | null,
  videoTime: number,
  recordPosition: number | null,
  { loop, duration }: Pick<PlaybackRecord, "loop" | "duration"> = { loop: false },
): ControlBody {
  const isFar = (a: number, b: number) => loopAwareDistance(a, b, loop, duration) > MAX_FRAME_LAG_SECONDS;
  const reference = recordPosition ?? videoTime;
  if (frame && !(isFiniteNumber(reference) && isFar(frame.pts, reference))) {
    return buildPlaybackCommand("pause", videoTime, false, pauseTargetOfFrame(frame));
  }
  if (recordPosition !== null && isFar(videoTime, recordPosition)) return { action: "pause" };
  return buildPlaybackCommand("pause", videoTime, false);
}

/** The picture of the recent press, unless the room has paused on another frame. */
export function pressedOverlayImage(roomId: string, pausedAt: number | null): HTMLCanvasElement | null {
  const stamp = heldPressStamp();
  const pressed = stamp === null ? null : playbackRegistry.displayedFrames[roomId]?.pressImage(stamp);
  if (!pressed || Math.abs(pressed.pts - (pausedAt ?? pressed.pts)) > SAME_FRAME_SECONDS) return null;
  return pressed.image;
}
