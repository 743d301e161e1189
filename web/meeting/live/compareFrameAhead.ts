import { withDecodedFrame } from "../../webrtc/frames/decodedFrame";

export const COMPARE_GRID = { width: 160, height: 90, channelDifference: 48, minPixels: 48 } as const;

export interface FrameComparison {
  /** What the screen showed. */
  image: HTMLCanvasElement;
  /** The screen showed the frame after the decoded one. */
  ahead: boolean;
  diff: number | null;
}

/** Counts the pixels that differ clearly between two RGBA images. */
export function countDifferentPixels(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  let count = 0;
  for (let at = 0; at < a.length; at += 4) {
    const differs = [0, 1, 2].some(
      (channel) => Math.abs((a[at + channel] ?? 0) - (b[at + channel] ?? 0)) > COMPARE_GRID.channelDifference,
    );
    if (differs) count += 1;
  }
  return count;
}

function shrink(picture: CanvasImageSource): Uint8ClampedArray {
  const { width, height } = COMPARE_GRID;
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("No drawing context");
  context.drawImage(picture, 0, 0, width, height);
  return context.getImageData(0, 0, width, height).data;
}

function copyOf(picture: CanvasImageSource, { videoWidth: width, videoHeight: height }: HTMLVideoElement) {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = width && height ? canvas.getContext("2d") : null;
  context?.drawImage(picture, 0, 0, width, height);
  return context && canvas;
}

export function compareFrameAhead(video: HTMLVideoElement, decodedFrame: VideoFrame): FrameComparison | null {
  const image = copyOf(video, video);
  if (!image) return null;
  try {
    const hasMovedOn = withDecodedFrame(video, ({ timestamp }) => timestamp !== decodedFrame.timestamp);
    const decoded = copyOf(decodedFrame, video) ?? image;
    // The element got another frame since the press: the screen was not ahead, only this copy of it is.
    if (hasMovedOn) return { image: decoded, ahead: false, diff: null };
    // Browsers scale a frame and a canvas with different filters: shrunk directly, one frame differs from itself.
    const diff = countDifferentPixels(shrink(image), shrink(decoded));
    return { image, ahead: diff >= COMPARE_GRID.minPixels, diff };
  } catch {
    return { image, ahead: false, diff: null };
  }
}
