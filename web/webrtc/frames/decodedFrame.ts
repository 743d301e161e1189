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
    // Between two streams the element has no frame.
    return undefined;
  } finally {
    frame?.close();
  }
}
