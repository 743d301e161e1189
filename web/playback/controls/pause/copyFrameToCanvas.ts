import { withDecodedFrame } from "../../../webrtc/frames/decodedFrame";
import type { WebKitVideoElement } from "../../player/fairplay/webkitElement";

/** Returns false when there is nothing to copy, or the browser refuses, as it does for protected video. */
export function copyFrameToCanvas(
  source: CanvasImageSource,
  width: number,
  height: number,
  canvas: HTMLCanvasElement,
): boolean {
  if (!width || !height) return false;
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  try {
    const context = canvas.getContext("2d");
    context?.drawImage(source, 0, 0, width, height);
    return Boolean(context);
  } catch {
    return false;
  }
}

export const copyElementToCanvas = (video: HTMLVideoElement, canvas: HTMLCanvasElement): boolean =>
  copyFrameToCanvas(video, video.videoWidth, video.videoHeight, canvas);

/** Copies the decoder's current frame where the browser exposes it: the element's own picture can lag behind. */
export function drawVideoFrameToCanvas(video: HTMLVideoElement, canvas: HTMLCanvasElement): boolean {
  // Some browsers draw nothing in place of a protected frame, and don't say so.
  if (video.mediaKeys || (video as WebKitVideoElement).webkitKeys) return false;
  const isCopied = withDecodedFrame(video, (frame) =>
    copyFrameToCanvas(frame, frame.displayWidth, frame.displayHeight, canvas),
  );
  return isCopied || copyElementToCanvas(video, canvas);
}
