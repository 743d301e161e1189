/*
 * Runs ffprobe on one file, waits for its JSON report and turns that into a description of the
 * video and sound plus the timeline that a `PlaybackClock` counts with. It uses the first real
 * video stream and the first audio stream. Where a stream lacks a duration or bitrate, the
 * container's value stands in, and after that a default. A missing ffprobe or a report that isn't
 * JSON throws, while a file without a sized video stream gives undefined.
 */
import { spawnSync } from "node:child_process";
import type { EngineSourceVideo, StreamingStatus } from "../../src/shared/streamingStatus";
import type { Timeline } from "./playbackClock";

export interface ProbedFile {
  video: EngineSourceVideo & { width: number; height: number };
  audio: NonNullable<NonNullable<StreamingStatus["source"]>["audio"]>;
  timeline: Timeline;
  /** Whether all frames last equally long. */
  isFrameDurationExact: boolean;
  /** What the decoder counts its seek positions from. */
  containerStartTime: number;
}

interface ProbedStream {
  codec_type: string;
  codec_name?: string;
  profile?: string;
  width?: number;
  height?: number;
  pix_fmt?: string;
  color_space?: string;
  color_range?: string;
  color_transfer?: string;
  r_frame_rate?: string;
  avg_frame_rate?: string;
  nb_frames?: string;
  start_time?: string;
  duration?: string;
  bit_rate?: string;
  channels?: number;
  sample_rate?: string;
  disposition?: { attached_pic?: number };
  side_data_list?: { max_luminance?: string; rotation?: number }[];
}

interface Probe {
  streams?: ProbedStream[];
  format?: { format_name?: string; start_time?: string; duration?: string; bit_rate?: string };
}

/** The calling process waits meanwhile: a selection must describe its file when it returns. */
const PROBE_TIMEOUT_MS = 5_000;

/**
 * Reads "30000/1001" as about 29.97 and a plain "25" as 25. Missing text, "0/0" and unreadable
 * text give 0, which lets callers chain fallbacks with `||`.
 */
function fraction(text = ""): number {
  const [above = 0, below = 1] = text.split("/").map(Number);
  return below > 0 && Number.isFinite(above) ? above / below : 0;
}

/** Undefined when the file holds no video that can be decoded. */
export function probeFile(filePath: string): ProbedFile | undefined {
  // The `file:` prefix keeps a path with a colon from being read as a protocol, and one with a
  // leading dash as an option.
  const args = ["-v", "error", "-show_format", "-show_streams", "-of", "json", `file:${filePath}`];
  const { stdout, error } = spawnSync("ffprobe", args, { timeout: PROBE_TIMEOUT_MS, encoding: "utf8" });
  if (error && "code" in error && error.code === "ENOENT") {
    throw new Error('The program "ffprobe" is missing. On Debian: apt-get install ffmpeg');
  }
  // Empty output counts as a report without streams, so it ends in undefined rather than in a
  // parse error.
  const { streams = [], format = {} } = JSON.parse(stdout || "{}") as Probe;
  // Cover art is listed as a video stream too. Without this test a song would be presented as a
  // video.
  const video = streams.find((one) => one.codec_type === "video" && !one.disposition?.attached_pic);
  const audio = streams.find((one) => one.codec_type === "audio");
  if (!video?.width || !video.height) return undefined;

  const sideData = video.side_data_list ?? [];
  // The decoder rotates video that was shot upright, so width and height are swapped.
  const isTurned = sideData.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  // With a rotation of -90, a stream of 1920x1080 is described as 1080x1920; 180 degrees leaves
  // the shape as it is.
  const [width, height] = isTurned ? [video.height, video.width] : [video.width, video.height];
  const fps = fraction(video.avg_frame_rate) || fraction(video.r_frame_rate) || 30;
  // An unknown or zero duration becomes that of a single frame, so the timeline is never empty.
  const duration = Number(video.duration ?? format.duration ?? 0) || 1 / fps;
  const startTime = Number(video.start_time ?? 0) || 0;
  // The leading 0 matters: without side data, `Math.max` would otherwise return -Infinity.
  const hdrPeakNits = Math.max(0, ...sideData.map((one) => fraction(one.max_luminance)));
  const hdr = video.color_transfer === "smpte2084" || video.color_transfer === "arib-std-b67";
  // The bit depth comes from the end of the pixel format: "yuv420p10le" gives 10, "yuv420p" has no
  // match and gives 8. Without a stated frame count it is estimated: 10 s at 29.97 fps make 300
  // frames.
  return {
    video: {
      type: "file",
      filePath,
      width,
      height,
      fps,
      sourceWidth: width,
      sourceHeight: height,
      sourceFps: fps,
      bitrate: Number(video.bit_rate ?? format.bit_rate ?? 0),
      codec: video.codec_name ?? "",
      profile: video.profile ?? "",
      container: format.format_name ?? "",
      pixelFormat: video.pix_fmt ?? "",
      bitDepth: Number(/p(\d\d)[lb]e$/.exec(video.pix_fmt ?? "")?.[1] ?? 8),
      colorSpace: video.color_space ?? "",
      colorRange: video.color_range ?? "",
      colorTransfer: video.color_transfer ?? "",
      hdr,
      ...(hdrPeakNits > 0 ? { hdrPeakNits } : {}),
    },
    audio: audio
      ? {
          active: true,
          codec: audio.codec_name ?? "",
          channels: audio.channels ?? 0,
          sampleRate: Number(audio.sample_rate ?? 0),
        }
      : { active: false },
    timeline: {
      startTime,
      frameDuration: 1 / fps,
      frameCount: Math.max(1, Number(video.nb_frames ?? 0) || Math.round(duration * fps)),
    },
    isFrameDurationExact: video.avg_frame_rate === video.r_frame_rate,
    containerStartTime: Number(format.start_time ?? 0) || 0,
  };
}
