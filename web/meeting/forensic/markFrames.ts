import { paintWatermark, type WatermarkMarks } from "../../streaming/watermark/paintWatermark";

const MINIMUMS = { fontSize: 12, margin: 20 };

/** Redraws each frame with the marks of that moment. A frame that cannot be marked ends the stream. */
export function markFrames(
  context: OffscreenCanvasRenderingContext2D,
  marks: () => WatermarkMarks,
): TransformStream<VideoFrame, VideoFrame> {
  const { canvas } = context;
  return new TransformStream({
    transform(frame, output) {
      try {
        const { displayWidth: width, displayHeight: height, timestamp } = frame;
        if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
        context.drawImage(frame, 0, 0, width, height);
        paintWatermark(context, { x: 0, y: 0, width, height }, marks(), MINIMUMS);
        output.enqueue(new VideoFrame(canvas, { timestamp }));
      } finally {
        // The decoder has few frames and waits for them.
        frame.close();
      }
    },
  });
}
