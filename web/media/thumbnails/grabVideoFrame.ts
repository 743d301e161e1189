import { delay } from "../../lib/delay";
import { drawVideoFrame } from "../../lib/drawVideoFrame";
import { errorMessage } from "../../lib/errorMessage";
import { retry } from "../../lib/retry";
import { canvasToJpeg, type FrameSize, type JpegImage } from "./jpeg";

export const FRAME_GRAB_TIMEOUT_MS = 4000;
/** The bound on width and height of the thumbnails that are uploaded beside a stream. */
export const UPLOAD_THUMBNAIL_SIZE = 240;

const DRAW_ATTEMPTS = 3;
const RETRY_DELAY_MS = 150;
const PAINTED_FRAME_WAIT_MS = 250;
/** A seek to the very end may show no frame. */
const END_MARGIN_SEC = 0.1;
const MIN_LUMA_DEVIATION = 4;
const MAX_FAILURES_IN_A_ROW = 3;

type GrabStage = "load" | "seek" | "draw" | "encode";

export class FrameGrabError extends Error {
  override readonly name = "FrameGrabError";

  constructor(
    message: string,
    readonly stage: GrabStage,
    /** The video element itself reported the error. */
    readonly elementError = false,
  ) {
    super(message);
  }
}

/** A file, or a URL. */
export type VideoSource = Blob | string;

export interface FrameBounds {
  maxWidth: number;
  maxHeight?: number;
  upscale?: boolean;
}

export interface FrameGrabOptions extends FrameBounds {
  /** A function gets the duration, or 0 when the element reports none. */
  seekSec: number | ((durationSec: number) => number);
  /** What to do with a frame that stays black or flat. */
  onUnusableFrame: "keep" | "reject";
  quality?: number;
  /** For the whole grab. */
  timeoutMs?: number;
  loadErrorRetries?: number;
}

export interface GrabbedFrame extends JpegImage {
  timeSec: number;
}

export interface ThumbnailImage extends JpegImage {
  time: number;
  filename: string;
}

/** Takes one frame as a JPEG with the browser's own decoder. */
export async function grabVideoFrame(source: VideoSource, options: FrameGrabOptions): Promise<GrabbedFrame> {
  const { seekSec, timeoutMs = FRAME_GRAB_TIMEOUT_MS } = options;
  const url = typeof source === "string" ? source : URL.createObjectURL(source);
  const video = Object.assign(document.createElement("video"), {
    muted: true,
    playsInline: true,
    preload: "metadata",
  });
  const finished = new AbortController();
  const { signal } = finished;
  const event = (name: string) => new Promise((resolve) => video.addEventListener(name, resolve, { signal }));
  let stage: GrabStage = "load";

  const grab = async (): Promise<GrabbedFrame> => {
    video.src = url;
    await event("loadedmetadata");
    stage = "seek";
    const durationSec = Number.isFinite(video.duration) ? video.duration : 0;
    const timeSec = clampSeekTime(
      typeof seekSec === "function" ? seekSec(durationSec) : seekSec,
      durationSec,
    );
    video.currentTime = timeSec;
    await event("seeked");
    stage = "draw";
    const canvas = await drawFrame(video, options, signal);
    stage = "encode";
    const blob = await canvasToJpeg(canvas, options.quality);
    if (!blob) throw new FrameGrabError("thumbnail: toBlob returned null", stage);
    return { blob, width: canvas.width, height: canvas.height, timeSec };
  };

  try {
    return await Promise.race([
      event("error").then(() =>
        Promise.reject(new FrameGrabError(`thumbnail video error at ${stage}`, stage, true)),
      ),
      delay(timeoutMs, signal).then(() =>
        Promise.reject(new FrameGrabError(`thumbnail extract timeout (${timeoutMs}ms) at ${stage}`, stage)),
      ),
      grab(),
    ]);
  } finally {
    finished.abort();
    // A video element releases its decoder only when it loads an empty source.
    video.removeAttribute("src");
    video.load();
    if (url !== source) URL.revokeObjectURL(url);
  }
}

/** Tries again after an error of the element, which a browser also reports when it is short of decoders. */
export function grabWithRetry(source: VideoSource, options: FrameGrabOptions): Promise<GrabbedFrame> {
  return retry(() => grabVideoFrame(source, options), {
    attempts: 1 + (options.loadErrorRetries ?? 1),
    delayMs: () => RETRY_DELAY_MS,
    shouldRetry: (error) => error instanceof FrameGrabError && error.elementError,
  });
}

/** Grabs a frame for each time, skipping those that fail. Rejects only when the source cannot be loaded at all. */
export async function grabThumbnails(
  source: VideoSource,
  times: readonly number[],
  timeoutMs = FRAME_GRAB_TIMEOUT_MS,
): Promise<ThumbnailImage[]> {
  const bounds = { maxWidth: UPLOAD_THUMBNAIL_SIZE, maxHeight: UPLOAD_THUMBNAIL_SIZE, upscale: true };
  const kept: ThumbnailImage[] = [];
  let failuresInARow = 0;
  for (const [position, time] of times.entries()) {
    try {
      const options = { ...bounds, seekSec: time, timeoutMs, onUnusableFrame: "keep" } as const;
      const { blob, width, height } = await grabWithRetry(source, options);
      kept.push({ time, blob, filename: `thumb${position}.jpg`, width, height });
      failuresInARow = 0;
    } catch (error) {
      const failedToLoad = error instanceof FrameGrabError && error.stage === "load";
      if (failedToLoad && kept.length === 0) throw error;
      if (failedToLoad || ++failuresInARow >= MAX_FAILURES_IN_A_ROW) {
        console.warn(
          `[thumbnails] giving up at ${time}s (${kept.length}/${times.length} kept): ${errorMessage(error)}`,
        );
        break;
      }
      console.warn(`[thumbnails] skipping ${time}s: ${errorMessage(error)}`);
    }
    // A hidden page has no animation frames.
    await Promise.race([animationFrame(), delay(PAINTED_FRAME_WAIT_MS)]);
    await delay(0);
  }
  return kept;
}

export function fitFrameSize(width: number, height: number, bounds: FrameBounds): FrameSize {
  const { maxWidth, maxHeight = Infinity, upscale } = bounds;
  const scale = Math.min(maxWidth / width, maxHeight / height, upscale ? Infinity : 1);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

export function clampSeekTime(seconds: number, durationSec: number): number {
  const latest = durationSec > 0 ? durationSec - END_MARGIN_SEC : Infinity;
  return Number.isFinite(seconds) ? Math.max(0, Math.min(seconds, latest)) : 0;
}

/** False for a black or flat frame, which is also what a decoder paints before its first frame is ready. */
export function isUsableFrame(context: CanvasRenderingContext2D, width: number, height: number): boolean {
  const { data } = context.getImageData(0, 0, width, height);
  const step = (length: number) => Math.max(1, Math.floor(length / 16));
  const lumas: number[] = [];
  for (let y = 0; y < height; y += step(height)) {
    for (let x = 0; x < width; x += step(width)) {
      const [red = 0, green = 0, blue = 0] = data.subarray((y * width + x) * 4);
      lumas.push(0.299 * red + 0.587 * green + 0.114 * blue);
    }
  }
  const meanOf = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  const mean = meanOf(lumas);
  return Math.sqrt(meanOf(lumas.map((luma) => (luma - mean) ** 2))) >= MIN_LUMA_DEVIATION;
}

async function drawFrame(video: HTMLVideoElement, options: FrameGrabOptions, signal: AbortSignal) {
  if (!video.videoWidth || !video.videoHeight)
    throw new FrameGrabError("thumbnail: zero video dimensions", "draw");
  const size = fitFrameSize(video.videoWidth, video.videoHeight, options);
  const canvas = Object.assign(document.createElement("canvas"), size);
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new FrameGrabError("thumbnail: canvas 2d context unavailable", "draw");

  await waitForPaintedFrame(video, signal);
  for (let attempt = 1; attempt <= DRAW_ATTEMPTS; attempt++) {
    if (attempt > 1) await delay(RETRY_DELAY_MS, signal);
    await drawVideoFrame(video, context);
    if (isUsableFrame(context, size.width, size.height)) return canvas;
  }
  if (options.onUnusableFrame === "keep") return canvas;
  throw new FrameGrabError("thumbnail: black frame after retries", "draw");
}

const animationFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** "seeked" can come before the new frame is ready to be drawn. */
export function waitForPaintedFrame(video: HTMLVideoElement, signal?: AbortSignal): Promise<unknown> {
  return Promise.race([
    new Promise((resolve) => video.requestVideoFrameCallback?.(resolve)),
    animationFrame().then(animationFrame),
    delay(PAINTED_FRAME_WAIT_MS, signal),
  ]);
}
