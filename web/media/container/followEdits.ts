import {
  type MediaEdit,
  type MovTrack,
  type SampleRange,
  type SampleRun,
  samplePosition,
  sliceRuns,
  storedChunks,
  totalSamples,
  totalTicks,
} from "./sampleTable";

/** Players lose the sync where longer pauses aren't filled with silence. Shorter ones are rounding. */
export const MIN_PAUSE_SEC = 0.1;

/**
 * An editor can cut or mute sound without touching its media: the edit list then plays several stretches of it. Returns
 * the audio track with only the samples that are heard, in that order; a pause lengthens the sample before it. Each
 * stretch is at most half a sample off. What the first edit hides stays: decoders need some of it.
 */
export function followEdits(track: MovTrack, edits: readonly MediaEdit[]): MovTrack {
  const { stts, timescale, totalSampleCount } = track;
  const [first] = edits;
  if (!first || edits.length === 1) return track;

  const ranges: SampleRange[] = [];
  const runs: SampleRun[] = [];
  let endTicks = 0;
  for (const { start, end, shownAtSec } of edits) {
    const shownAt = first.start + (shownAtSec - first.shownAtSec) * timescale;
    const pauseTicks = Math.round(shownAt - endTicks);
    const last = runs.at(-1);
    if (last && pauseTicks > MIN_PAUSE_SEC * timescale) {
      last.count--;
      runs.push({ count: 1, duration: last.duration + pauseTicks });
      endTicks += pauseTicks;
    }
    const sampleStart = Math.round(samplePosition(stts, start + endTicks - shownAt));
    const sampleEnd = Math.max(sampleStart + 1, Math.round(samplePosition(stts, end)));
    const heard = sliceRuns(stts, sampleStart, sampleEnd);
    if (heard.length === 0) continue;
    endTicks += totalTicks(heard);
    runs.push(...heard);
    ranges.push({ sampleStart, sampleEnd });
  }

  const chunks = ranges.flatMap((range) => clipChunks(track, range));
  return {
    ...track,
    stts: runs,
    stsz: Uint32Array.from(joinRanges(track.stsz, ranges)),
    sampleOffsets: joinRanges(track.sampleOffsets, ranges),
    stsc: chunks.map(({ samplesPerChunk, sampleDescIdx }, index) => ({
      firstChunk: index + 1,
      samplesPerChunk,
      sampleDescIdx,
    })),
    chunkOffsets: Float64Array.from(chunks, ({ offset }) => offset),
    totalSampleCount: totalSampleCount && totalSamples(runs),
    editEndTime: undefined,
  };
}

/** The stored chunks of a range, without the samples around it. */
function clipChunks(track: MovTrack, { sampleStart, sampleEnd }: SampleRange) {
  return Array.from(storedChunks(track, sampleStart, sampleEnd), (chunk) => {
    const from = Math.max(chunk.sampleStart, sampleStart);
    const skippedBytes = (from - chunk.sampleStart) * (track.uniformSampleSize ?? 0);
    return {
      offset: track.sampleOffsets[from] ?? chunk.offset + skippedBytes,
      samplesPerChunk: Math.min(chunk.sampleEnd, sampleEnd) - from,
      sampleDescIdx: chunk.sampleDescIdx,
    };
  });
}

function joinRanges(values: Uint32Array | Float64Array, ranges: readonly SampleRange[]): Float64Array {
  const parts = ranges.map(({ sampleStart, sampleEnd }) => values.subarray(sampleStart, sampleEnd));
  const joined = new Float64Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}
