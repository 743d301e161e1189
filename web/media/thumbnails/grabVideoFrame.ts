import { delay } from "../../lib/delay";
import { drawVideoFrame } from "../../lib/drawVideoFrame";
import { retry } from "../../lib/retry";
import { canvasToJpeg, type JpegImage } from "./jpeg";

const FRAME_GRAB_TIMEOUT_MS = 4000;
/** The width of the thumbnails that are uploaded beside a stream. */
export const UPLOAD_THUMBNAIL_SIZE = 240;

const DRAW_ATTEMPTS = 3;
const RETRY_DELAY_MS = 150;
const PAINTED_FRAME_WAIT_MS = 250;
/** A seek to the very end may show no frame. */
const END_MARGIN_SEC = 0.1;
const MIN_LUMA_DEVIATION = 4;

class FrameGrabError extends Error {
  override readonly name = "FrameGrabError";

  constructor(
    message: string,
    /** The video element itself reported the error. */
    readonly elementError = false,
  ) {
    super(message);
  }
}

interface FrameGrabOptions {
  maxWidth: number;
  upscale?: boolean;
  /** A function gets the duration, or 0 when the element reports none. */
  seekSec: number | ((durationSec: number) => number);
  /** For the whole grab. */
  timeoutMs?: number;
}

async function grabOnce(file: Blob, options: FrameGrabOptions): Promise<JpegImage> {
  const { seekSec, timeoutMs = FRAME_GRAB_TIMEOUT_MS } = options;
  const url = URL.createObjectURL(file);
  const video = Object.assign(document.createElement("video"), {
    muted: true,
    playsInline: true,
    preload: "metadata",
  });
  const finished = new AbortController();
  const { signal } = finished;
  const event = (name: string) => new Promise((resolve) => video.addEventListener(name, resolve, { signal }));
  let stage = "load";

  const grab = async (): Promise<JpegImage> => {
    video.src = url;
    await event("loadedmetadata");
    stage = "seek";
    const durationSec = Number.isFinite(video.duration) ? video.duration : 0;
    video.currentTime = clampSeekTime(
      typeof seekSec === "function" ? seekSec(durationSec) : seekSec,
      durationSec,
    );
    await event("seeked");
    stage = "draw";
    const canvas = await drawFrame(video, options, signal);
    stage = "encode";
    const blob = await canvasToJpeg(canvas);
    if (!blob) throw new FrameGrabError("thumbnail: toBlob returned null");
    return { blob, width: canvas.width, height: canvas.height };
  };

  try {
    return await Promise.race([
      event("error").then(() =>
        Promise.reject(new FrameGrabError(`thumbnail video error at ${stage}`, true)),
      ),
      delay(timeoutMs, signal).then(() =>
        Promise.reject(new FrameGrabError(`thumbnail extract timeout (${timeoutMs}ms) at ${stage}`)),
      ),
      grab(),
    ]);
  } finally {
    finished.abort();
    // A video element releases its decoder only when it loads an empty source.
    video.removeAttribute("src");
    video.load();
    URL.revokeObjectURL(url);
  }
}

/**
 * Takes one frame as a JPEG with the browser's own decoder. Tries again after an error of the element, which a browser
 * also reports when it is short of decoders.
 */
export function grabVideoFrame(file: Blob, options: FrameGrabOptions): Promise<JpegImage> {
  return retry(() => grabOnce(file, options), {
    attempts: 2,
    delayMs: () => RETRY_DELAY_MS,
    shouldRetry: (error) => error instanceof FrameGrabError && error.elementError,
  });
}

function clampSeekTime(seconds: number, durationSec: number): number {
  const latest = durationSec > 0 ? durationSec - END_MARGIN_SEC : Infinity;
  return Number.isFinite(seconds) ? Math.max(0, Math.min(seconds, latest)) : 0;
}

/** False for a black or flat frame, which is also what a decoder paints before its first frame is ready. */
function isUsableFrame(context: CanvasRenderingContext2D, width: number, height: number): boolean {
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
  if (!video.videoWidth || !video.videoHeight) throw new FrameGrabError("thumbnail: zero video dimensions");
  const width = options.upscale ? options.maxWidth : Math.min(options.maxWidth, video.videoWidth);
  const height = Math.max(1, Math.round((width / video.videoWidth) * video.videoHeight));
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new FrameGrabError("thumbnail: canvas 2d context unavailable");

  await waitForPaintedFrame(video, signal);
  for (let attempt = 1; attempt <= DRAW_ATTEMPTS; attempt++) {
    if (attempt > 1) await delay(RETRY_DELAY_MS, signal);
    await drawVideoFrame(video, context);
    if (isUsableFrame(context, width, height)) return canvas;
  }
  throw new FrameGrabError("thumbnail: black frame after retries");
}

const animationFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** "seeked" can come before the new frame is ready to be drawn. */
function waitForPaintedFrame(video: HTMLVideoElement, signal: AbortSignal): Promise<unknown> {
  return Promise.race([
    new Promise((resolve) => video.requestVideoFrameCallback?.(resolve)),
    animationFrame().then(animationFrame),
    delay(PAINTED_FRAME_WAIT_MS, signal),
  ]);
}
