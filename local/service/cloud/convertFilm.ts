import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createInterface } from "node:readline";
import { runFfmpeg, words } from "../../media/runFfmpeg";

const MAX_FPS = 60;
const SEGMENT_SECONDS = 2;
/** Of the delay that the AAC encoder adds. Dropping as much audio keeps it in step without an edit list. */
const AAC_DELAY_SAMPLES = 1024;

export const THUMBNAIL_WIDTH = 240;
/** With fewer, a player would stop again at once. */
export const PLAYABLE_SEGMENTS = 3;

export interface FilmPlan {
  /** A fraction, as ffmpeg takes it. */
  rate: string;
  fps: number;
  frameCount: number;
  framesPerSegment: number;
  /** Seconds. */
  duration: number;
  segmentDurations: number[];
  thumbnailSize: { width: number; height: number };
  /** Every browser plays the video as it is. */
  isCommon: boolean;
}

interface VideoStream {
  codec_name?: string;
  pix_fmt?: string;
  width?: number;
  height?: number;
  duration?: string;
  avg_frame_rate?: string;
  r_frame_rate?: string;
  side_data_list?: { rotation?: number }[];
}

function numberOfFraction(fraction = "0/1"): number {
  const [numerator = 0, denominator = 1] = fraction.split("/").map(Number);
  return numerator / denominator || 0;
}

/** Decides where the segments begin before any exists, so that viewers know the whole timeline from the start. */
export async function planConversion(path: string): Promise<FilmPlan> {
  const probed = await runFfmpeg(
    [...words("-select_streams v:0 -show_streams -show_format -of json"), path],
    { program: "ffprobe" },
  );
  const { streams, format } = JSON.parse(probed.toString()) as {
    streams: VideoStream[];
    format: { duration?: string };
  };
  const [video] = streams;
  const seconds = Number(video?.duration ?? format.duration);
  if (!video || !(seconds > 0)) throw new Error("It has no video.");

  // A phone drops some frames of a regular rate. Interlaced video and screen recordings name a far higher one.
  const [base = "25/1", average = base] = [video.r_frame_rate, video.avg_frame_rate];
  const isTrueRate = numberOfFraction(base) < 1.25 * numberOfFraction(average);
  const rounded = Math.min(MAX_FPS, Math.max(1, Math.round(numberOfFraction(average))));
  const rate = isTrueRate && numberOfFraction(base) <= MAX_FPS ? base : `${rounded}/1`;

  const fps = numberOfFraction(rate);
  const frameCount = Math.max(1, Math.round(seconds * fps));
  const framesPerSegment = Math.max(1, Math.round(fps * SEGMENT_SECONDS));
  const { width = 16, height = 9, side_data_list: sideData = [] } = video;
  const isTurned = sideData.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  const aspectRatio = isTurned ? height / width : width / height;
  return {
    rate,
    fps,
    frameCount,
    framesPerSegment,
    duration: frameCount / fps,
    segmentDurations: Array.from(
      { length: Math.ceil(frameCount / framesPerSegment) },
      (_, index) => Math.min(framesPerSegment, frameCount - index * framesPerSegment) / fps,
    ),
    thumbnailSize: {
      width: THUMBNAIL_WIDTH,
      height: 2 * Math.round(THUMBNAIL_WIDTH / aspectRatio / 2),
    },
    isCommon: video.codec_name === "h264" && video.pix_fmt === "yuv420p",
  };
}

/** `output` names the format and the files. */
function conversionArgs(source: string, plan: FilmPlan, output: string[]): string[] {
  const { rate, frameCount, framesPerSegment, duration } = plan;
  // A film that ends early goes on with its last frame, so that the plan holds.
  const video = `fps=${rate}:start_time=0,tpad=stop=-1:stop_mode=clone,scale=trunc(iw/2)*2:trunc(ih/2)*2,format=yuv420p`;
  const audio = `aresample=48000:async=1:first_pts=0,atrim=start_sample=${AAC_DELAY_SAMPLES}:end=${duration}`;
  return [
    "-i",
    source,
    ...words("-map 0:v:0 -map 0:a:0? -sn -dn -map_metadata -1"),
    ...words(`-vf ${video} -frames:v ${frameCount} -c:v libx264 -preset veryfast -crf 20`),
    // With B-frames, time n / fps would not show frame n in every browser.
    ...words(`-bf 0 -g ${framesPerSegment} -keyint_min ${framesPerSegment} -sc_threshold 0`),
    ...words(`-af ${audio} -c:a aac -b:a 192k -ac 2 -avoid_negative_ts disabled`),
    // Cuts at every keyframe.
    ...words("-f hls -hls_time 0.1 -hls_playlist_type event"),
    ...output,
  ];
}

export interface Conversion {
  source: string;
  plan: FilmPlan;
  signal: AbortSignal;
  /** Reads the source no faster than it plays. */
  isSlow?: boolean;
  onFrame(frame: number): void;
  /** Enough is there to play from. */
  onPlayable(): void;
  onWhole(): void;
}

/**
 * Converts the film to H.264 and AAC exactly as planned, and calls `takeOver` about four times a second for
 * what has been written. Once this has settled, no process is left, also after an abort.
 */
export async function convert(
  { source, plan, signal, isSlow, onFrame }: Conversion,
  output: string[],
  takeOver: () => Promise<void>,
): Promise<void> {
  signal.throwIfAborted();
  const options = words("-v error -nostdin -y -progress pipe:1 -stats_period 0.25");
  const args = [...options, ...(isSlow ? ["-re"] : []), ...conversionArgs(source, plan, output)];
  const child = spawn("ffmpeg", args, { stdio: ["ignore", "pipe", "pipe"] });
  const closed = once(child, "close");
  const stop = () => child.kill("SIGKILL");
  signal.addEventListener("abort", stop, { once: true });
  let log = "";
  child.stderr.on("data", (text) => {
    log = `${log}${text}`.slice(-2000);
  });
  try {
    for await (const line of createInterface({ input: child.stdout })) {
      const frame = /^frame=(\d+)/.exec(line)?.[1];
      if (!frame || signal.aborted) continue;
      onFrame(Number(frame));
      await takeOver();
    }
    const [exitCode] = await closed;
    signal.throwIfAborted();
    if (exitCode !== 0) throw new Error(log.trim().split("\n").at(-1) || `ffmpeg ended with ${exitCode}.`);
  } finally {
    signal.removeEventListener("abort", stop);
    stop();
    await closed;
  }
}

/** The names in a media playlist that ffmpeg is writing: those segments are whole. */
export async function finishedSegments(playlist: string): Promise<string[]> {
  const text = await readFile(playlist, "utf8").catch(() => "");
  return text.split("\n").filter((line) => /^[^#\s]/.test(line));
}
