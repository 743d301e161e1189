import { viewOf } from "../container/boxes";

export const THUMBNAIL_JPEG_QUALITY = 0.7;
/** Markers among the start-of-frame range that are tables instead. */
const TABLE_MARKERS = [0xc4, 0xc8, 0xcc];
const BASE64_SLICE_BYTES = 32_768;

export interface FrameSize {
  width: number;
  height: number;
}

export interface JpegImage extends FrameSize {
  blob: Blob;
}

/** Both are 0 when the bytes state no size. */
export function readJpegSize(bytes: Uint8Array): FrameSize {
  const view = viewOf(bytes);
  const isJpeg = bytes[0] === 0xff && bytes[1] === 0xd8;
  for (let at = 2; isJpeg && at + 9 <= bytes.length && bytes[at] === 0xff; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint8(at + 1);
    if (marker >> 4 === 0xc && !TABLE_MARKERS.includes(marker)) {
      return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) };
    }
  }
  return { width: 0, height: 0 };
}

export function canvasToJpeg(
  canvas: HTMLCanvasElement,
  quality = THUMBNAIL_JPEG_QUALITY,
): Promise<Blob | null> {
  return new Promise((resolve) => canvas.toBlob(resolve, "image/jpeg", quality));
}

export function bytesToDataUrl(bytes: Uint8Array, mediaType: string): string {
  let binary = "";
  // In slices, because a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += BASE64_SLICE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(at, at + BASE64_SLICE_BYTES));
  }
  return `data:${mediaType};base64,${btoa(binary)}`;
}
