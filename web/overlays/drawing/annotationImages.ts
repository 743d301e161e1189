import { MAX_ANNOTATION_IMAGE_LENGTH } from "../../realtime/events/annotations";

const MAX_FRAME_WIDTH = 1920;
const JPEG_QUALITIES = [0.85, 0.7, 0.55];
const FRAME_SCALES = [1, 1 / 2, 1 / 4, 1 / 8];
/** Another type, such as SVG, would run its script in the application's origin once it is opened. */
const RASTER_TYPES = new Set(["image/jpeg", "image/png", "image/webp", "image/gif"]);

/** Draws a picture on a canvas of its own, scaled. */
export function drawScaled(
  picture: HTMLVideoElement | HTMLCanvasElement | ImageBitmap,
  size: { width: number; height: number },
  scale = 1,
  background?: string,
): HTMLCanvasElement | null {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(size.width * scale));
  canvas.height = Math.max(1, Math.round(size.height * scale));
  const context = canvas.getContext("2d");
  if (!context) return null;
  if (background) {
    context.fillStyle = background;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** The element's current frame; null when it has none, or one that scripts may not read. */
export function captureVideoFrameCanvas(video: HTMLVideoElement): HTMLCanvasElement | null {
  const { videoWidth: width, videoHeight: height } = video;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !width || !height) return null;
  const canvas = drawScaled(video, { width, height }, Math.min(1, MAX_FRAME_WIDTH / width));
  try {
    canvas?.getContext("2d")?.getImageData(0, 0, 1, 1);
    return canvas;
  } catch {
    return null;
  }
}

/** Returns the best JPEG that an event may carry. */
export function encodeJpegWithinLimit(canvas: HTMLCanvasElement): string | null {
  for (const quality of JPEG_QUALITIES) {
    const dataUrl = canvas.toDataURL("image/jpeg", quality);
    if (dataUrl.length <= MAX_ANNOTATION_IMAGE_LENGTH) return dataUrl;
  }
  return null;
}

/** As `encodeJpegWithinLimit`, at half the size as often as it takes. */
export function encodeCanvasJpegUnderLimit(canvas: HTMLCanvasElement): string | null {
  for (const scale of FRAME_SCALES) {
    const scaled = scale === 1 ? canvas : drawScaled(canvas, canvas, scale);
    const dataUrl = scaled && encodeJpegWithinLimit(scaled);
    if (dataUrl) return dataUrl;
  }
  return null;
}

export function dataUrlToBlob(dataUrl: string): Blob {
  const comma = dataUrl.indexOf(",");
  const [type = ""] = dataUrl.slice("data:".length, comma).split(";");
  const bytes = Uint8Array.from(atob(dataUrl.slice(comma + 1)), (character) => character.charCodeAt(0));
  return new Blob([bytes], { type: RASTER_TYPES.has(type) ? type : "image/jpeg" });
}

/** The caller revokes the URL. */
export const dataUrlToObjectUrl = (dataUrl: string) => URL.createObjectURL(dataUrlToBlob(dataUrl));
