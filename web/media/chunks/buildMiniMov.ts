import { viewOf } from "../container/boxes";
import {
  type MovTrack,
  type SampleRange,
  type SampleRun,
  type StoredChunk,
  sampleBytesBetween,
  sliceRuns,
  storedChunks,
  totalTicks,
} from "../container/sampleTable";
import { noVideoTrack } from "../container/sourceAnalysisError";
import type { Bytes } from "../container/sourceFile";
import type { ChunkSource } from "./chunkSource";
import type { TrackSamples } from "./readSamples";
import {
  boxHeader,
  byteLength,
  concatBytes,
  findTrackIndexByHandler,
  rewriteMoov,
  type TrackPatch,
  writeBox,
} from "./rewriteMoov";

const MDAT_HEADER_SIZE = 8;

/** A stored chunk of the mini-MOV; `offset` counts from the start of the mdat payload. */
interface Piece extends StoredChunk {
  parts: Uint8Array[];
}

/**
 * Wraps one chunk's samples in a small MOV of their own, so that FFmpeg never sees the whole file.
 * Both tracks start at 0, and composition offsets are raised by `compositionLift`.
 */
export function buildMiniMov(
  { ftypBytes, moovBytes }: Pick<ChunkSource, "ftypBytes" | "moovBytes">,
  video: TrackSamples,
  audio?: TrackSamples,
): Bytes {
  const videoIndex = findTrackIndexByHandler(moovBytes, "vide");
  if (videoIndex < 0) throw noVideoTrack();
  const audioIndex = findTrackIndexByHandler(moovBytes, "soun");
  const keptAudio = audio && byteLength(audio.parts) > 0 && audioIndex >= 0 ? audio : undefined;

  // Compressed audio is interleaved with the video; PCM, with its many tiny samples, follows it in one piece.
  const pairs = keptAudio && !uniformSize(keptAudio) ? Math.min(countOf(video), countOf(keptAudio)) : 1;
  const videoGroups = splitEvenly(video, pairs);
  const audioGroups = keptAudio ? splitEvenly(keptAudio, pairs) : [];
  const payload = videoGroups.flatMap((group, pair) => [...group, ...(audioGroups[pair] ?? [])]);
  let payloadLength = 0;
  for (const piece of payload) {
    piece.offset = payloadLength;
    payloadLength += byteLength(piece.parts);
  }

  const moovFor = (payloadStart: number) => {
    const patches = new Map([[videoIndex, patchTrack(video, videoGroups.flat(), payloadStart)]]);
    if (keptAudio) patches.set(audioIndex, patchTrack(keptAudio, audioGroups.flat(), payloadStart));
    return rewriteMoov(moovBytes, patches);
  };
  // Offsets are always written with 64 bits, so the moov's length does not depend on them.
  const moov = moovFor(ftypBytes.length + moovFor(0).length + MDAT_HEADER_SIZE);
  return concatBytes([
    ftypBytes,
    moov,
    boxHeader("mdat", payloadLength),
    ...payload.flatMap(({ parts }) => parts),
  ]);
}

/**
 * The ticks by which a mini-MOV raises its composition offsets so that none is negative. FFmpeg would
 * otherwise delay the video by an amount that depends on the chunk.
 */
export const compositionLift = ({ ctts = [] }: MovTrack) =>
  ctts.reduce((lift, { duration }) => Math.max(lift, -duration), 0);

const countOf = ({ sampleStart, sampleEnd }: SampleRange) => sampleEnd - sampleStart;

function uniformSize({ track, sampleStart, sampleEnd }: TrackSamples): number | undefined {
  const sizes = track.stsz.subarray(sampleStart, sampleEnd);
  return track.uniformSampleSize ?? (sizes.every((size) => size === sizes[0]) ? sizes[0] : undefined);
}

/** Makes `count` groups, the first ones one sample larger. A group is one piece per sample description. */
function splitEvenly(samples: TrackSamples, count: number): Piece[][] {
  const unused = [...samples.parts];
  const descriptions = descriptionRanges(samples);
  const base = Math.floor(countOf(samples) / count);
  const boundary = (group: number) =>
    samples.sampleStart + group * base + Math.min(group, countOf(samples) % count);
  return Array.from({ length: count }, (_, group) =>
    descriptions.flatMap(({ sampleDescIdx, ...range }) => {
      const sampleStart = Math.max(range.sampleStart, boundary(group));
      const sampleEnd = Math.min(range.sampleEnd, boundary(group + 1));
      if (sampleStart >= sampleEnd) return [];
      const parts = takeBytes(unused, sampleBytesBetween(samples.track, sampleStart, sampleEnd));
      return { sampleStart, sampleEnd, sampleDescIdx, offset: 0, parts };
    }),
  );
}

/** Removes the first `length` bytes from `parts`, and returns them as views. */
function takeBytes(parts: Uint8Array[], length: number): Uint8Array[] {
  const taken: Uint8Array[] = [];
  for (let left = length; left > 0; ) {
    const part = parts.shift();
    if (!part) break;
    if (part.length > left) parts.unshift(part.subarray(left));
    taken.push(part.subarray(0, left));
    left -= part.length;
  }
  return taken;
}

function descriptionRanges({ track, sampleStart, sampleEnd }: TrackSamples): StoredChunk[] {
  const ranges: StoredChunk[] = [];
  for (const chunk of storedChunks(track, sampleStart, sampleEnd)) {
    const previous = ranges.at(-1);
    if (previous?.sampleDescIdx === chunk.sampleDescIdx) previous.sampleEnd = chunk.sampleEnd;
    else ranges.push(chunk);
  }
  return ranges;
}

function patchTrack(samples: TrackSamples, pieces: Piece[], payloadStart: number): TrackPatch {
  const { track, sampleStart, sampleEnd } = samples;
  const isVideo = track.handlerType === "vide";
  const stts = sliceRuns(track.stts, sampleStart, sampleEnd);
  const size = isVideo ? undefined : uniformSize(samples);
  const sizes = size ? [] : track.stsz.subarray(sampleStart, sampleEnd);
  const tables = [
    tableBox("stts", runEntries(stts, 0)),
    fullBox("stsz", [size ?? 0, countOf(samples), ...sizes]),
    tableBox("stsc", sampleToChunkEntries(pieces)),
    tableBox(
      "co64",
      pieces.map(({ offset }) => [0, payloadStart + offset]),
    ),
  ];
  if (isVideo && track.keyframeSamples.length > 0) {
    tables.push(tableBox("stss", sliceSyncSamples(track.keyframeSamples, samples)));
  }
  const ctts = isVideo ? sliceRuns(track.ctts ?? [], sampleStart, sampleEnd) : [];
  if (ctts.length > 0) tables.push(tableBox("ctts", runEntries(ctts, compositionLift(track))));
  const durationTicks = totalTicks(stts);
  return { tables, durationTicks, durationSec: durationTicks / track.timescale };
}

const runEntries = (runs: SampleRun[], added: number) =>
  runs.map(({ count, duration }) => [count, duration + added]);

const sliceSyncSamples = (keyframes: number[], { sampleStart, sampleEnd }: SampleRange) =>
  keyframes
    .filter((sample) => sample >= sampleStart && sample < sampleEnd)
    .map((sample) => [sample - sampleStart + 1]);

function sampleToChunkEntries(pieces: Piece[]): number[][] {
  return pieces.flatMap((piece, index) => {
    const previous = pieces[index - 1];
    const repeats = previous?.sampleDescIdx === piece.sampleDescIdx && countOf(previous) === countOf(piece);
    return repeats ? [] : [[index + 1, countOf(piece), piece.sampleDescIdx]];
  });
}

const tableBox = (type: string, entries: number[][]) => fullBox(type, [entries.length, ...entries.flat()]);

/** A box of 32-bit words, after a version and flags of 0. */
function fullBox(type: string, words: number[]): Bytes {
  const body = new Uint8Array(4 + words.length * 4);
  const view = viewOf(body);
  for (const [index, word] of words.entries()) view.setUint32(4 + index * 4, word);
  return writeBox(type, [body]);
}
