/**
 * Fills the canvas with the element's frame, by way of its pixels where the browser can: Chromium keeps each frame that is
 * drawn from a video in full size, for minutes.
 */
export async function drawVideoFrame(
  video: HTMLVideoElement,
  context: CanvasRenderingContext2D,
): Promise<void> {
  const { width, height } = context.canvas;
  await drawScaledPixels(video, context).catch(() => context.drawImage(video, 0, 0, width, height));
}

/** Rejects where the browser lacks a part of it. */
async function drawScaledPixels(video: HTMLVideoElement, context: CanvasRenderingContext2D): Promise<void> {
  const frame: VideoFrame & { rotation?: number; flip?: boolean } = new VideoFrame(video);
  try {
    const { visibleRect, rotation, flip } = frame;
    if (!visibleRect || rotation === undefined || flip) throw new Error("the frame's place is unknown");
    const pixels = new Uint8ClampedArray(frame.allocationSize({ format: "RGBA" }));
    await frame.copyTo(pixels, { format: "RGBA" });

    const { width, height } = context.canvas;
    // A rotated video's decoded pixels aren't rotated yet.
    const [across, down] = rotation % 180 === 0 ? [width, height] : [height, width];
    const image = new ImageData(pixels, visibleRect.width, visibleRect.height);
    const bitmap = await createImageBitmap(image, {
      resizeWidth: across,
      resizeHeight: down,
      resizeQuality: "medium",
    });
    context.save();
    context.translate(width / 2, height / 2);
    context.rotate((rotation * Math.PI) / 180);
    context.drawImage(bitmap, -across / 2, -down / 2);
    context.restore();
    bitmap.close();
  } finally {
    frame.close();
  }
}
