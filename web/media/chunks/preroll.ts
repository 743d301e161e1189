// In an open GOP, the frames shown just before a keyframe are stored after it and refer to the GOP before.
// A transcode that starts there must decode that earlier GOP too, and then drop it.
import { compositionTimes, earliest, type MovTrack, sampleBytesBetween } from "../container/sampleTable";
import type { ChunkPlanEntry } from "./planChunks";

const PREROLL_LIMIT_BYTES = 60_000_000;

/**
 * Sets `prerollSampleStart` on the chunks that do not start on one of `closedKeyframes` (IDR frames). Returns false when one
 * would be too large with its preroll, and so lose the frames before its keyframe.
 */
export function assignPreroll(
  plan: ChunkPlanEntry[],
  track: MovTrack,
  closedKeyframes: readonly number[],
): boolean {
  const closed = new Set(closedKeyframes);
  let isWhole = true;
  for (const chunk of plan) {
    if (closed.has(chunk.sampleStart)) continue;
    const previous = track.keyframeSamples.findLast((sample) => sample < chunk.sampleStart);
    if (previous === undefined) continue;
    if (sampleBytesBetween(track, previous, chunk.sampleEnd) > PREROLL_LIMIT_BYTES) isWhole = false;
    else chunk.prerollSampleStart = previous;
  }
  return isWhole;
}

/** The keyframes that are shown before every other frame of their GOP, judged by the sample table alone. */
export function closedGopKeyframes(track: MovTrack): number[] {
  const times = compositionTimes(track);
  return track.keyframeSamples.filter(
    (sample, i) => times[sample] === earliest(times.subarray(sample, track.keyframeSamples[i + 1])),
  );
}
