import { isH264Fourcc } from "../container/fourcc";
import { compositionTimes, decodeTime, type MovTrack } from "../container/sampleTable";
import { argv } from "../ffmpeg/ffmpegArgs";
import { compositionLift } from "./buildMiniMov";
import { fractionOf, rationalOf, transcodeOutputRate } from "./frameRates";
import { pictureFilter } from "./pictureFilter";
import type { ChunkPlanEntry } from "./planChunks";

const ROUNDING_US = 100;

/** A chunk's place among the frames that a transcode of the whole file would write. */
export function outputFrames(track: MovTrack, { startTime, duration }: ChunkPlanEntry) {
  const { numerator, denominator } = fractionOf(transcodeOutputRate(track));
  const frameSec = denominator / numerator;
  // Through microseconds, because one chunk's end and the next one's start are different floating-point sums.
  const frameAt = (seconds: number) => Math.round(Math.round(seconds * 1e6) / 1e6 / frameSec);
  const first = frameAt(startTime);
  return { first, count: Math.max(1, frameAt(startTime + duration) - first), frameSec };
}

/** The sample from which a transcode decodes. */
export const decodeFrom = ({ prerollSampleStart, sampleStart }: ChunkPlanEntry) =>
  prerollSampleStart ?? sampleStart;

/**
 * How FFmpeg has to read the mini-MOV of a transcode. At the end of its input, the H.264 decoder stops at the first
 * frame that it considers damaged, and would lose all later ones.
 */
export const chunkDecodeArgs = ({ codecFourCC, faultyX264Build }: MovTrack) => [
  ...argv(isH264Fourcc(codecFourCC) ? "-copyts -flags2 showall" : "-copyts"),
  ...(faultyX264Build ? ["-x264_build", `${faultyX264Build}`] : []),
];

/**
 * The filters of a chunk's transcode, for a mini-MOV that starts with `decodeFrom`. They go by time, because the
 * frames that an open GOP shows before its keyframe can't all be decoded. The last frame stays `padSec` longer.
 */
export function chunkVideoFilter(track: MovTrack, chunk: ChunkPlanEntry, padSec = 0): string {
  const { count, frameSec } = outputFrames(track, chunk);
  const firstSample = decodeFrom(chunk);
  const startTicks = chunk.mediaStart - decodeTime(track, firstSample) + compositionLift(track);
  const keyframeTime = isH264Fourcc(track.codecFourCC) ? (compositionTimes(track)[firstSample] ?? 0) : 0;
  const microseconds = (ticks: number) => Math.round((ticks / track.timescale) * 1e6);
  // Half a frame later and rounded down is the nearest frame too. Rounded in any other way, the last one is lost where
  // the stream doesn't tell its rate, since FFmpeg then takes its time for the end.
  const halfFrame = Math.round((frameSec / 2) * 1e6);
  const start = microseconds(Math.max(0, keyframeTime - chunk.mediaStart));
  return [
    `settb=1/1000000,setpts=PTS-(${microseconds(startTicks) - halfFrame})`,
    `trim=start_pts=${start + halfFrame - ROUNDING_US}`,
    // FFmpeg does not know how long a chunk's last frame stays, and a still can last for seconds.
    // Hold it, and cut where the next chunk starts.
    `fps=${rationalOf(transcodeOutputRate(track))}:start_time=0:round=down:eof_action=pass`,
    "tpad=stop_mode=clone:stop=-1",
    `trim=end_frame=${count + Math.round(padSec / frameSec)}`,
    pictureFilter(track),
  ].join();
}
