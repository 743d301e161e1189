import { createTicks } from "./ticks";

/** Frames a second, also of the sender. */
export const SCREENSHARE_FPS = 30;

export const FRAME_PUMP_SIZES = {
  motion: { width: 1920, height: 1080 },
  text: { width: 3840, height: 2160 },
} as const;

interface Size {
  width: number;
  height: number;
}

interface Rectangle extends Size {
  x: number;
  y: number;
}

export interface FramePump {
  track: MediaStreamTrack;
  /** Starts the frames. They cost much CPU time: call it only once they can be sent. */
  start(): void;
  stop(): void;
}

/** Where a picture lies in the frame when all of it is to be seen. */
export function letterboxRect(srcW: number, srcH: number, dstW: number, dstH: number): Rectangle {
  if (!(srcW > 0 && srcH > 0 && dstW > 0 && dstH > 0)) {
    return { x: 0, y: 0, width: Math.max(0, dstW), height: Math.max(0, dstH) };
  }
  const ratio = Math.min(dstW / srcW, dstH / srcH);
  const width = Math.min(dstW, Math.max(1, Math.round(srcW * ratio)));
  const height = Math.min(dstH, Math.max(1, Math.round(srcH * ratio)));
  return { x: Math.floor((dstW - width) / 2), y: Math.floor((dstH - height) / 2), width, height };
}

/** Draws the video into the canvas, and one pixel that makes each frame differ from the one before. */
function createPainter(context: CanvasRenderingContext2D, start: Size) {
  const frame = context.canvas;
  let seen = start;
  let rect = letterboxRect(start.width, start.height, frame.width, frame.height);
  let isOdd = false;

  function followSize({ videoWidth: width, videoHeight: height }: HTMLVideoElement): void {
    if (width === seen.width && height === seen.height) return;
    seen = { width, height };
    rect = letterboxRect(width, height, frame.width, frame.height);
    if (width === 0 || (width === start.width && height === start.height)) return;
    console.info(
      `[WhipScreenshare] capture resized to ${width}x${height} -> drawn at ${rect.width}x${rect.height} in the ${frame.width}x${frame.height} frame`,
    );
  }

  return {
    rect,
    paint(player: HTMLVideoElement): void {
      followSize(player);
      if (rect.width < frame.width || rect.height < frame.height) {
        context.fillStyle = "#000000";
        context.fillRect(0, 0, frame.width, frame.height);
      }
      context.drawImage(player, rect.x, rect.y, rect.width, rect.height);
      isOdd = !isOdd;
      context.fillStyle = isOdd ? "#000000" : "#010101";
      context.fillRect(frame.width - 1, frame.height - 1, 1, 1);
    },
  };
}

const describeScale = (scale: number) => {
  if (scale === 1) return "(1:1, no resampling)";
  return scale < 1
    ? `(downscaled x${scale.toFixed(3)} — text is resampled)`
    : `(upscaled x${scale.toFixed(3)} to fill the frame)`;
};

/**
 * A capture has frames only when something changes, in the size of what is captured. This turns it into a track
 * of a fixed size and a steady rate; null where the browser cannot.
 */
export function createFramePump(capture: MediaStreamTrack, intervalMs: number): FramePump | null {
  const player = document.createElement("video");
  const detach = () => {
    player.pause();
    player.srcObject = null;
  };
  try {
    const { width = 1280, height = 720 } = capture.getSettings();
    player.muted = true;
    player.playsInline = true;
    player.srcObject = new MediaStream([capture]);
    player
      .play()
      .catch((error: unknown) => console.warn("[WhipScreenshare] The capture did not play:", error));

    const canvas = Object.assign(document.createElement("canvas"), FRAME_PUMP_SIZES.motion);
    // Not `alpha: false`: every pixel is painted anyway, and without a graphics card that costs twice the time.
    const context = canvas.getContext("2d");
    const stream = context && canvas.captureStream(0);
    const track = stream?.getVideoTracks()[0] as CanvasCaptureMediaStreamTrack | undefined;
    // Firefox has the method on the stream.
    const requester = [track, stream as unknown as typeof track].find((one) => one?.requestFrame);
    if (!context || !track || !requester) {
      track?.stop();
      detach();
      return null;
    }
    context.imageSmoothingQuality = "high";
    const { rect, paint } = createPainter(context, { width, height });
    console.info(
      `[WhipScreenshare] frame pump ${width}x${height} -> ${rect.width}x${rect.height} in a ${canvas.width}x${canvas.height} frame ${describeScale(rect.width / width)}`,
    );

    const tick = () => {
      if (player.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
      try {
        paint(player);
        requester.requestFrame();
      } catch (error) {
        console.warn("[WhipScreenshare] redraw tick failed", error);
      }
    };
    const ticks = createTicks(tick, intervalMs);
    // The first draw is the slowest. Done here, it doesn't delay the start.
    player.addEventListener("loadeddata", tick, { once: true });
    let isStopped = false;
    return {
      track,
      start() {
        tick();
        ticks.start();
      },
      stop() {
        if (isStopped) return;
        isStopped = true;
        ticks.end();
        track.stop();
        detach();
      },
    };
  } catch (error) {
    console.warn("[WhipScreenshare] could not build the frame pump", error);
    detach();
    return null;
  }
}
