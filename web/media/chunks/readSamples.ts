import {
  decodeTime,
  locatedSampleCount,
  type MovTrack,
  type ParsedMovie,
  type SampleRange,
  sampleBytesBetween,
  sampleDuration,
  sampleOffsetsRange,
  samplePosition,
  sampleSize,
} from "../container/sampleTable";
import { SourceAnalysisError, UNREADABLE_FILE_TEXT } from "../container/sourceAnalysisError";
import { type ByteSource, type Bytes, readRange } from "../container/sourceFile";
import { audioEditSeconds, editSeconds, includesPause } from "./editList";
import type { ChunkPlanEntry } from "./planChunks";
import { concatBytes } from "./rewriteMoov";

/** Reading over a gap of this size costs less than a second read. */
const MAX_GAP_BYTES = 1024 ** 2;

interface ByteRange {
  start: number;
  end: number;
}

/** Adjoining samples; `bytes` is a view into the read that covered them. */
interface Piece extends ByteRange {
  bytes: Uint8Array;
}

export interface TrackRange extends SampleRange {
  track: MovTrack;
}

export interface TrackSamples extends TrackRange {
  /** Joined, these are the samples in order. They are left apart because a chunk can be many megabytes. */
  parts: Uint8Array[];
}

export interface ChunkAudio extends TrackRange {
  /** When the first sample starts on the presentation timeline; may be slightly negative. */
  startSec: number;
}

/** The samples that end after `startSec` and not after its end, so that adjoining times share and miss none. */
export function sampleRangeForTime(track: MovTrack, startSec: number, durationSec: number) {
  const sampleStart = firstSampleEndingAfter(track, startSec);
  const sampleEnd = Math.max(sampleStart, firstSampleEndingAfter(track, startSec + durationSec));
  return { sampleStart, sampleEnd, sampleStartTicks: decodeTime(track, sampleStart) };
}

/**
 * Reads a chunk's video and audio. The tracks are interleaved, so one pass over the file serves both.
 * Samples that the file does not hold make it unreadable for good.
 */
export async function readChunkSamples(
  file: ByteSource,
  video: TrackRange,
  audio?: TrackRange,
): Promise<{ video: TrackSamples; audio?: TrackSamples }> {
  const videoPieces = locatePieces(video, file.size);
  const audioPieces = audio ? locatePieces(audio, file.size) : [];
  for (const { start, end, pieces } of planReads([...videoPieces, ...audioPieces])) {
    const bytes = await readRange(file, start, end);
    if (bytes.length < end - start) throw unreadable(video);
    for (const piece of pieces) piece.bytes = bytes.subarray(piece.start - start, piece.end - start);
  }
  return {
    video: { ...video, parts: videoPieces.map(({ bytes }) => bytes) },
    audio: audio && { ...audio, parts: audioPieces.map(({ bytes }) => bytes) },
  };
}

/** Reads samples [from, to) of one track, packed in order. */
export async function readSampleBytes(
  file: ByteSource,
  track: MovTrack,
  from: number,
  to: number,
): Promise<Bytes> {
  const { video } = await readChunkSamples(file, { track, sampleStart: from, sampleEnd: to });
  return concatBytes(video.parts);
}

/**
 * Finds the audio of a stretch of the presentation; undefined when there is none.
 * A sample that starts before the edit point is encoder priming: it is left out unless the caller decodes the audio.
 */
export function findChunkAudio(
  movie: ParsedMovie,
  { startTime, duration }: Pick<ChunkPlanEntry, "startTime" | "duration">,
  { decoded = false } = {},
): ChunkAudio | undefined {
  const track = movie.audioTrack;
  if (!track?.timescale) return undefined;
  const editSec = audioEditSeconds(movie);
  const range = sampleRangeForTime(track, startTime + editSec, duration);
  const hiddenSec = Math.max(editSec, editSeconds(track));
  const isPriming = !decoded && range.sampleStartTicks < hiddenSec * track.timescale - 0.5;
  // The sound of a sample that includes a pause belongs to where the sample starts.
  const behindPause = (sample: number) =>
    decoded && includesPause(track, sampleDuration(track, sample)) ? sample + 1 : sample;
  const sampleStart = behindPause(range.sampleStart) + (isPriming ? 1 : 0);
  const sampleEnd = behindPause(range.sampleEnd);
  if (sampleStart >= sampleEnd) return undefined;
  return {
    track,
    sampleStart,
    sampleEnd,
    startSec: decodeTime(track, sampleStart) / track.timescale - editSec,
  };
}

/** The audio of a stretch of the presentation, with its bytes; undefined when there is none. @public */
export async function readChunkAudio(
  file: ByteSource,
  movie: ParsedMovie,
  chunk: Pick<ChunkPlanEntry, "startTime" | "duration">,
  options?: { decoded?: boolean },
): Promise<(ChunkAudio & { data: Bytes }) | undefined> {
  const audio = findChunkAudio(movie, chunk, options);
  if (!audio) return undefined;
  return { ...audio, data: await readSampleBytes(file, audio.track, audio.sampleStart, audio.sampleEnd) };
}

function firstSampleEndingAfter(track: MovTrack, seconds: number): number {
  // Rounded, because one chunk's end and the next one's start are different floating-point sums.
  const ticks = Math.round(seconds * track.timescale * 1000) / 1000;
  // Includes a sample that lasts beyond the end of the edit: encoders fill up the last.
  const limit = Math.ceil(samplePosition(track.stts, track.editEndTime ?? Infinity));
  return Math.min(limit, locatedSampleCount(track), Math.floor(samplePosition(track.stts, ticks)));
}

const unreadable = ({ sampleStart, sampleEnd }: SampleRange) =>
  new SourceAnalysisError(
    UNREADABLE_FILE_TEXT,
    `samples ${sampleStart} to ${sampleEnd} lie outside the file`,
  );

function locatePieces(range: TrackRange, fileSize: number): Piece[] {
  const { track, sampleStart, sampleEnd } = range;
  if (sampleBytesBetween(track, sampleStart, sampleEnd) > fileSize) throw unreadable(range);
  const offsets = sampleOffsetsRange(track, sampleStart, sampleEnd);
  if (offsets.length < sampleEnd - sampleStart) throw unreadable(range);
  const pieces: Piece[] = [];
  for (let index = 0; index < offsets.length; index++) {
    const start = offsets[index] ?? 0;
    const end = start + sampleSize(track, sampleStart + index);
    const last = pieces.at(-1);
    if (last?.end === start) last.end = end;
    else pieces.push({ start, end, bytes: new Uint8Array() });
  }
  return pieces;
}

/** Joins pieces that lie close together into one read. */
function planReads(pieces: Piece[]): (ByteRange & { pieces: Piece[] })[] {
  const reads: (ByteRange & { pieces: Piece[] })[] = [];
  for (const piece of pieces.toSorted((a, b) => a.start - b.start)) {
    const read = reads.at(-1);
    if (read && piece.start - read.end <= MAX_GAP_BYTES) {
      read.pieces.push(piece);
      read.end = Math.max(read.end, piece.end);
    } else {
      reads.push({ start: piece.start, end: piece.end, pieces: [piece] });
    }
  }
  return reads;
}
