// In an open GOP, the frames shown just before a keyframe are stored after it and refer to the GOP before.
// A transcode that starts there must decode that earlier GOP too, and then drop it.
import {
  compositionTimes,
  decodeTime,
  earliest,
  type MovTrack,
  totalSamples,
} from "../container/sampleTable";
import type { ChunkPlanEntry } from "./planChunks";

const PREROLL_LIMIT_BYTES = 60_000_000;
/** A trim to the very start of a frame may drop that frame. */
const PREROLL_MARGIN_SEC = 0.001;

export interface PrerollSpan {
  prerollDurationSec: number;
  /** What has to be cut off after decoding. */
  trimSec: number;
}

/**
 * Sets `prerollSampleStart` on the chunks that do not start on one of `closedKeyframes` (IDR frames). Returns false when one
 * would be too large with its preroll, and so lose the frames before its keyframe.
 */
export function assignPreroll(
  plan: ChunkPlanEntry[],
  keyframes: readonly number[],
  closedKeyframes: readonly number[],
  sampleSizes: Uint32Array,
): boolean {
  const closed = new Set(closedKeyframes);
  let isWhole = true;
  for (const chunk of plan) {
    if (closed.has(chunk.sampleStart)) continue;
    const previous = keyframes.findLast((sample) => sample < chunk.sampleStart);
    if (previous === undefined) continue;
    const bytes = sampleSizes.subarray(previous, chunk.sampleEnd).reduce((sum, size) => sum + size, 0);
    if (bytes > PREROLL_LIMIT_BYTES) isWhole = false;
    else chunk.prerollSampleStart = previous;
  }
  return isWhole;
}

/** How long the preroll lasts; undefined when there is none. @public */
export function prerollSpan(
  track: MovTrack,
  prerollSample: number,
  firstSample: number,
): PrerollSpan | undefined {
  if (prerollSample >= firstSample || firstSample >= totalSamples(track.stts)) return undefined;
  const ticks = decodeTime(track, firstSample) - decodeTime(track, prerollSample);
  if (ticks <= 0) return undefined;
  const prerollDurationSec = ticks / track.timescale;
  return { prerollDurationSec, trimSec: Math.max(0, prerollDurationSec - PREROLL_MARGIN_SEC) };
}

/** @public */
export const shiftByPrerollTrim = (seconds: number, span: PrerollSpan | undefined) =>
  seconds + (span?.trimSec ?? 0);

/** The keyframes that are shown before every other frame of their GOP, judged by the sample table alone. */
export function closedGopKeyframes(track: MovTrack): number[] {
  const times = compositionTimes(track);
  return track.keyframeSamples.filter(
    (sample, i) => times[sample] === earliest(times.subarray(sample, track.keyframeSamples[i + 1])),
  );
}
