import { paintWatermark, type WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import { createRtpClock } from "../../../webrtc/frames/rtpClock";

const WATERMARK_PASS_MINIMUMS = { fontSize: 12, margin: 20 };

/** Redraws each frame with the marks of that moment. A frame that cannot be marked ends the stream. */
export function markFrames(
  context: OffscreenCanvasRenderingContext2D,
  marks: () => WatermarkMarks,
  toSdr: (frame: VideoFrame) => CanvasImageSource,
): TransformStream<VideoFrame, VideoFrame> {
  const { canvas } = context;
  const stretch = keepStretched();
  const timestampOf = createRtpClock();
  return new TransformStream({
    transform(frame, output) {
      try {
        const { displayWidth: width, displayHeight: height } = frame;
        if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
        context.drawImage(toSdr(frame), 0, 0, width, height);
        const { textLines, bitmap } = marks();
        const fitting = bitmap && stretch(bitmap, width, height);
        paintWatermark(
          context,
          { x: 0, y: 0, width, height },
          { textLines, bitmap: fitting },
          WATERMARK_PASS_MINIMUMS,
        );
        output.enqueue(new VideoFrame(canvas, { timestamp: timestampOf(frame) }));
      } finally {
        // The decoder has few frames and waits for them.
        frame.close();
      }
    },
  });
}

/** Without a graphics processor, stretching the image for every frame costs as much as drawing the frame. */
function keepStretched() {
  let source: ImageBitmap | undefined;
  let fitting: ImageBitmap | undefined;
  return (bitmap: ImageBitmap, width: number, height: number): ImageBitmap => {
    if (fitting && source === bitmap && fitting.width === width && fitting.height === height) return fitting;
    const canvas = new OffscreenCanvas(width, height);
    // In CPU memory: a GPU reset would silently lose the mark.
    const context = canvas.getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("No canvas for the mark");
    context.drawImage(bitmap, 0, 0, width, height);
    fitting?.close();
    source = bitmap;
    fitting = canvas.transferToImageBitmap();
    return fitting;
  };
}
