import {
  decodeTime,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
  type SampleRange,
  sampleBytesBetween,
  sampleOffsetsRange,
  sampleSize,
  totalSamples,
} from "../container/sampleTable";
import { SourceAnalysisError, UNREADABLE_FILE_TEXT } from "../container/sourceAnalysisError";
import { type ByteSource, type Bytes, readRange } from "../container/sourceFile";
import { audioEditSeconds } from "./editList";

/** Reading over a gap of this size costs less than a second read. */
const MAX_GAP_BYTES = 1024 ** 2;

interface ByteRange {
  start: number;
  end: number;
}

export interface ChunkAudio extends SampleRange {
  track: MovTrack;
  data: Bytes;
  /** When the first sample starts on the presentation timeline; may be slightly negative. */
  startSec: number;
}

/** The samples that end after `startSec` and not after its end, so that adjoining times share and miss none. */
export function sampleRangeForTime(track: MovTrack, startSec: number, durationSec: number) {
  const sampleStart = firstSampleEndingAfter(track, startSec);
  const sampleEnd = Math.max(sampleStart, firstSampleEndingAfter(track, startSec + durationSec));
  return { sampleStart, sampleEnd, sampleStartTicks: decodeTime(track, sampleStart) };
}

/** Reads samples [from, to), packed in order. Samples that the file does not hold make it unreadable for good. */
export async function readSampleBytes(
  file: ByteSource,
  track: MovTrack,
  from: number,
  to: number,
): Promise<Bytes> {
  const total = sampleBytesBetween(track, from, to);
  const unreadable = () =>
    new SourceAnalysisError(UNREADABLE_FILE_TEXT, `samples ${from} to ${to} lie outside the file`);
  if (total > file.size) throw unreadable();

  let packed: Bytes | undefined;
  let filled = 0;
  for (const { start, end, pieces } of planReads(track, from, to)) {
    const bytes = await readRange(file, start, end);
    if (bytes.length < end - start) throw unreadable();
    if (pieces.length === 1 && bytes.length === total) return bytes;
    packed ??= new Uint8Array(total);
    for (const piece of pieces) {
      packed.set(bytes.subarray(piece.start - start, piece.end - start), filled);
      filled += piece.end - piece.start;
    }
  }
  if (filled < total) throw unreadable();
  return packed ?? new Uint8Array();
}

/**
 * Reads the audio of a stretch of the presentation; undefined when there is none.
 * A sample that starts before the edit point is encoder priming: it is left out unless the caller decodes the audio.
 */
export async function readChunkAudio(
  file: ByteSource,
  movie: ParsedMovie,
  { startTime, duration }: { startTime: number; duration: number },
  { decoded = false } = {},
): Promise<ChunkAudio | undefined> {
  const track = movie.audioTrack;
  if (!track?.timescale) return undefined;
  const editSec = audioEditSeconds(movie);
  const range = sampleRangeForTime(track, startTime + editSec, duration);
  const isPriming = !decoded && range.sampleStartTicks < editSec * track.timescale - 0.5;
  const sampleStart = range.sampleStart + (isPriming ? 1 : 0);
  const { sampleEnd } = range;
  if (sampleStart >= sampleEnd) return undefined;
  return {
    track,
    data: await readSampleBytes(file, track, sampleStart, sampleEnd),
    sampleStart,
    sampleEnd,
    startSec: decodeTime(track, sampleStart) / track.timescale - editSec,
  };
}

function firstSampleEndingAfter(track: MovTrack, seconds: number): number {
  // Rounded, because one chunk's end and the next one's start are different floating-point sums.
  const ticks = Math.round(seconds * track.timescale * 1000) / 1000;
  const limit = Math.min(locatedSampleCount(track), totalSamples(track.stts));
  let sample = 0;
  let runStart = 0;
  for (const { count, duration } of track.stts) {
    if (runStart + count * duration > ticks) {
      return Math.min(limit, sample + Math.max(0, Math.floor((ticks - runStart) / duration)));
    }
    sample += count;
    runStart += count * duration;
  }
  return limit;
}

/** Joins adjoining samples into pieces, and pieces that lie close together into one read. */
function planReads(track: MovTrack, from: number, to: number): (ByteRange & { pieces: ByteRange[] })[] {
  const offsets = sampleOffsetsRange(track, from, to);
  const reads: (ByteRange & { pieces: ByteRange[] })[] = [];
  for (let index = 0; index < offsets.length; index++) {
    const start = offsets[index] ?? 0;
    const end = start + sampleSize(track, from + index);
    const read = reads.at(-1);
    if (!read || start < read.end || start - read.end > MAX_GAP_BYTES) {
      reads.push({ start, end, pieces: [{ start, end }] });
      continue;
    }
    const piece = read.pieces.at(-1);
    if (piece?.end === start) piece.end = end;
    else read.pieces.push({ start, end });
    read.end = end;
  }
  return reads;
}
