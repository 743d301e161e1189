import { drawVideoFrame } from "../lib/drawVideoFrame";
import { liveRoomIdsAtom, meetingPermissionsAtom, roomThumbnailsAtom } from "../stores/meetingRoomState";
import { sharedStore } from "../stores/sharedStore";
import { paintWatermark, type WatermarkMarks } from "./watermark/paintWatermark";

export const THUMBNAIL_SIZE = { width: 220, height: 120 };
const JPEG_QUALITY = 0.7;
const MARK_MINIMUMS = { fontSize: 8, margin: 6 };
const FIRST_CAPTURE_MS = 1000;
const VIDEO_INTERVAL_MS = 3000;

/** Where a source of this size lies in a thumbnail. */
export function letterbox(sourceWidth: number, sourceHeight: number) {
  const scale = Math.min(THUMBNAIL_SIZE.width / sourceWidth, THUMBNAIL_SIZE.height / sourceHeight);
  const width = Math.round(sourceWidth * scale);
  const height = Math.round(sourceHeight * scale);
  const x = Math.round((THUMBNAIL_SIZE.width - width) / 2);
  return { x, y: Math.round((THUMBNAIL_SIZE.height - height) / 2), width, height };
}

/** Returns a JPEG data URL of the source, letterboxed on black; null without a 2D context. */
export function renderPreviewThumbnail(
  source: CanvasImageSource,
  width: number,
  height: number,
  marks?: WatermarkMarks,
  canvas = document.createElement("canvas"),
): string | null {
  const context = Object.assign(canvas, THUMBNAIL_SIZE).getContext("2d");
  if (!context) return null;
  const picture = letterbox(width, height);
  context.fillStyle = "#000";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(source, picture.x, picture.y, picture.width, picture.height);
  if (marks) paintWatermark(context, picture, marks, MARK_MINIMUMS);
  return canvas.toDataURL("image/jpeg", JPEG_QUALITY);
}

interface ThumbnailOptions {
  /** Whether the watermark is painted. */
  enabled: boolean;
  watermark?: WatermarkMarks;
}

/** Returns null while the element has no frame, or one that may not be read. */
export async function captureVideoThumbnail(
  video: HTMLVideoElement,
  { enabled, watermark }: ThumbnailOptions,
): Promise<string | null> {
  const { readyState, videoWidth, videoHeight } = video;
  if (readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !videoWidth || !videoHeight) return null;
  const { width, height } = letterbox(videoWidth, videoHeight);
  const context = Object.assign(document.createElement("canvas"), { width, height }).getContext("2d");
  if (!context) return null;
  try {
    await drawVideoFrame(video, context);
    return renderPreviewThumbnail(context.canvas, width, height, enabled ? watermark : undefined);
  } catch {
    return null;
  }
}

export function storeRoomThumbnail(roomId: string, thumbnail: string): void {
  // Captured just before the presentation ended.
  if (!sharedStore.get(liveRoomIdsAtom)?.includes(roomId)) return;
  sharedStore.set(roomThumbnailsAtom, (held) => ({ ...held, [roomId]: thumbnail }));
}

export const removeRoomThumbnail = (roomId: string): void =>
  sharedStore.set(roomThumbnailsAtom, ({ [roomId]: _removed, ...others }) => others);

/**
 * Keeps a room's thumbnail fresh from the element that shows it. `watermark` is painted once more: the one in the video is too
 * small to be read in a thumbnail. Returns the stop function.
 */
export const captureRoomThumbnailLoop = (
  roomId: string,
  videoRef: { current: HTMLVideoElement | null },
  watermark?: WatermarkMarks,
): (() => void) => {
  const options = { enabled: watermark !== undefined, watermark };
  return repeatRoomThumbnail(
    roomId,
    () => videoRef.current && captureVideoThumbnail(videoRef.current, options),
    { everyMs: VIDEO_INTERVAL_MS, retryMs: FIRST_CAPTURE_MS },
  );
};

/** `capture` may have no picture yet: it is asked again after `retryMs`. Returns the stop function. */
export function repeatRoomThumbnail(
  roomId: string,
  capture: () => string | null | undefined | Promise<string | null>,
  { everyMs, retryMs = everyMs }: { everyMs: number; retryMs?: number },
): () => void {
  let isStopped = false;
  const update = async () => {
    // Only the strip shows thumbnails: other viewers are spared the read-back.
    const isNeeded = sharedStore.get(meetingPermissionsAtom).canPinStream;
    const thumbnail = isNeeded ? await capture() : null;
    if (isStopped) return;
    if (thumbnail) storeRoomThumbnail(roomId, thumbnail);
    timer = setTimeout(update, isNeeded && !thumbnail ? retryMs : everyMs);
  };
  let timer = setTimeout(update, FIRST_CAPTURE_MS);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
