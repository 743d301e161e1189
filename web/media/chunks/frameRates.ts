import { isH264Fourcc, isHevcFourcc } from "../container/fourcc";
import { type MovTrack, sliceRuns, totalSamples, totalTicks } from "../container/sampleTable";
import type { ConvertMode } from "./chunkSource";

/** The rates that a MediaPackage channel accepts, with their exact values; every transcode writes one of them. */
const ACCEPTED_FRAME_RATES = new Map([
  [23.976, "24000/1001"],
  [24, "24"],
  [25, "25"],
  [29.97, "30000/1001"],
  [30, "30"],
  [50, "50"],
  [59.94, "60000/1001"],
  [60, "60"],
]);

type Timing = Pick<MovTrack, "stts" | "timescale">;

const DEFAULT_RATE = 30;
/** A frame duration counts as the recording's own once this many samples have it. */
const DOMINANT_MIN_SAMPLES = 30;

/** How many samples have each duration, in the order in which the durations first occur. */
export function samplesByDuration({ stts }: Timing): Map<number, number> {
  const counts = new Map<number, number>();
  for (const { count, duration } of stts) {
    if (count > 0) counts.set(duration, (counts.get(duration) ?? 0) + count);
  }
  return counts;
}

/** In ticks. The first sample and the last can differ. */
export const usualSampleDuration = (track: Timing): number =>
  [...samplesByDuration(track)].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0])[0];

export function averageFrameRate({ stts, timescale }: Timing): number {
  const ticks = totalTicks(stts);
  return ticks > 0 ? (totalSamples(stts) * timescale) / ticks : DEFAULT_RATE;
}

/**
 * The rate that converts between frame numbers and times. The plain average drifts by up to a frame in a film that
 * lacks one, or whose last frame has another duration.
 */
export function frameGridRate(track: Timing): number {
  const stts = sliceRuns(track.stts, 0, Math.max(1, totalSamples(track.stts) - 1));
  const usual = usualSampleDuration({ ...track, stts });
  const isEven = usual > 0 && stts.every(({ duration }) => duration % usual === 0);
  return isEven ? track.timescale / usual : averageFrameRate({ ...track, stts });
}

/**
 * The rate at which a variable-rate recording runs while something moves. In a short one that is the most frequent
 * rate: its shortest duration may be that of a single frame, such as the last of a Matroska clip.
 */
export function dominantFrameRate(track: Timing): number {
  const durations = [...samplesByDuration(track)]
    .filter(([duration]) => duration > 0)
    .sort(([a], [b]) => a - b);
  const most = Math.max(...durations.map(([, count]) => count));
  const [duration] = durations.find(([, count]) => count >= Math.min(most, DOMINANT_MIN_SAMPLES)) ?? [];
  return duration ? track.timescale / duration : DEFAULT_RATE;
}

export function nearestAcceptedRate(fps: number): number {
  const distance = (rate: number) => Math.abs(rate - fps);
  return [...ACCEPTED_FRAME_RATES.keys()].reduce((best, rate) =>
    distance(rate) < distance(best) ? rate : best,
  );
}

export const transcodeOutputRate = (track: Timing) => nearestAcceptedRate(sourceRate(track));

/** The FRAME-RATE of the master playlist. */
export function hlsOutputFps(track: Timing, mode: ConvertMode): number | undefined {
  if (track.stts.length === 0) return undefined;
  return mode === "transcode" ? transcodeOutputRate(track) : sourceRate(track);
}

/** An accepted rate as FFmpeg takes it, such as "30000/1001". */
export const rationalOf = (rate: number) => ACCEPTED_FRAME_RATES.get(rate) ?? `${rate}`;

export function fractionOf(rate: number): { numerator: number; denominator: number } {
  const [numerator = rate, denominator = 1] = rationalOf(rate).split("/").map(Number);
  return { numerator, denominator };
}

export function outputFpsArgs(track: Timing | null | undefined): string[] {
  return track ? ["-r", rationalOf(transcodeOutputRate(track)), "-fps_mode", "cfr"] : [];
}

/** The bitstream filter that writes the container's frame rate into the parameter sets of a copied stream. */
export function vuiTimingPatchArgs(track: MovTrack | null | undefined): string[] {
  if (!track) return [];
  const { numerator, denominator } = fractionOf(nearestAcceptedRate(averageFrameRate(track)));
  // H.264 counts two ticks per frame.
  if (isH264Fourcc(track.codecFourCC)) return [`h264_metadata=tick_rate=${2 * numerator}/${denominator}`];
  return isHevcFourcc(track.codecFourCC) ? [`hevc_metadata=tick_rate=${numerator}/${denominator}`] : [];
}

/** Stills drag the average down; the dominant rate then keeps the motion smooth. */
export function sourceRate(track: Timing): number {
  const [dominant, grid] = [dominantFrameRate(track), frameGridRate(track)];
  return dominant > 1.1 * grid ? dominant : grid;
}
