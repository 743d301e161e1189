import { canDecodeFrames, withDecodedFrame } from "../../../webrtc/frames/decodedFrame";
import type { PresentedFrameLog } from "../../../webrtc/frames/presentedFrameLog";
import { heldPressStamp } from "../../sync/playbackPress";
import { playbackRegistry } from "../../sync/playbackRegistry";

// Which frame of a real-time file was on screen when a playback control was pressed.

/** The screen's picture at the recent press, even when its file time is unknown. */
export function pressedPictureOf(roomId: string): HTMLCanvasElement | null {
  const pressAt = heldPressStamp();
  return pressAt === null ? null : (playbackRegistry.displayedFrames[roomId]?.pressPicture(pressAt) ?? null);
}

/** The screen's picture at the recent press, if its file time is known. */
export function capturePressedImage(roomId: string): HTMLCanvasElement | null {
  const pressAt = heldPressStamp();
  return pressAt === null
    ? null
    : (playbackRegistry.displayedFrames[roomId]?.pressImage(pressAt)?.image ?? null);
}

/** The file time of the frame that the element holds: null without a frame, undefined when it can't be told. */
export function currentElementFramePts(
  video: HTMLVideoElement | null,
  log: PresentedFrameLog | undefined,
): number | null | undefined {
  if (!video || !canDecodeFrames() || !log?.canResolveMediaTime() || !log.latestMapped()) return undefined;
  return withDecodedFrame(video, ({ timestamp }) => log.frameAtMediaTime(timestamp / 1_000_000)?.pts) ?? null;
}
