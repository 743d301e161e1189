export const canDecodeFrames = () => typeof VideoFrame !== "undefined";

/** Lends the frame that the element holds. Returns undefined when there is none, or the browser can't give it. */
export function withDecodedFrame<Result>(
  video: HTMLVideoElement,
  use: (frame: VideoFrame) => Result,
): Result | undefined {
  if (!canDecodeFrames() || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return undefined;
  let frame: VideoFrame | undefined;
  try {
    frame = new VideoFrame(video);
    return use(frame);
  } catch {
    // An element between two streams has no frame to give.
    return undefined;
  } finally {
    frame?.close();
  }
}
