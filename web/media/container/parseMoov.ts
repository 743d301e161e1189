import { delay } from "../../lib/delay";
import {
  type BoxEntry,
  childBoxes,
  findBox,
  handlerTypeOf,
  readFieldAfterTimes,
  readUint64,
  rootBox,
  viewOf,
} from "./boxes";
import { followEdits, MIN_PAUSE_SEC } from "./followEdits";
import { isH264Fourcc, isHevcFourcc } from "./fourcc";
import { type CodecDetails, parseSampleEntry } from "./sampleEntry";
import { type MediaEdit, type MovTrack, type ParsedMovie, storedChunks } from "./sampleTable";
import { readMoov, scanTopLevelAtoms } from "./scanTopLevelAtoms";
import type { ByteSource } from "./sourceFile";

/** Above this many samples of one size, a track keeps no per-sample lists. */
export const COMPACT_SAMPLE_COUNT_THRESHOLD = 10_000_000;
/** Long tables yield to the event loop after this many entries. */
const ENTRIES_PER_TURN = 1_048_576;

/** Joined clips can miss each other by the rounding of a timescale. */
const EDIT_TOLERANCE_SEC = 0.01;

type SampleSizes = Pick<MovTrack, "stsz" | "uniformSampleSize" | "totalSampleCount">;

/** Scans a file and parses its moov. Returns null when it has none. */
export async function readMovie(file: ByteSource): Promise<ParsedMovie | null> {
  const { moov } = await scanTopLevelAtoms(file);
  return moov && parseMoov(await readMoov(file, moov));
}

/** Takes the moov box with its header. A table that claims more than its box holds yields what is there. */
export async function parseMoov(moov: Uint8Array): Promise<ParsedMovie> {
  const tracks: MovTrack[] = [];
  for (const box of childBoxes(moov, rootBox(moov))) {
    if (box.type === "trak" && box.end > box.body) tracks.push(await parseTrack(moov, box));
  }
  const first = (handlerType: string) => tracks.find((track) => track.handlerType === handlerType) ?? null;
  return { tracks, videoTrack: first("vide"), audioTrack: first("soun") };
}

async function parseTrack(moov: Uint8Array, trak: BoxEntry): Promise<MovTrack> {
  const view = viewOf(moov);
  const table = (type: string) => findBox(moov, trak, "mdia", "minf", "stbl", type);
  const uint32 = (at: number) => view.getUint32(at);

  const handlerType = handlerTypeOf(moov, trak);
  const codec = parseSampleEntry(moov, table("stsd"), handlerType);
  const sizes = await readSampleSizes(view, table("stsz"), pcmFrameBytes(codec));
  const stsc = await readEntries(view, table("stsc"), 12, (at) => ({
    firstChunk: uint32(at),
    samplesPerChunk: uint32(at + 4),
    sampleDescIdx: uint32(at + 8),
  }));
  const co64 = table("co64");
  const chunkOffsets = new Float64Array(
    await (co64
      ? readEntries(view, co64, 8, (at) => readUint64(view, at))
      : readEntries(view, table("stco"), 4, uint32)),
  );
  const ctts = table("ctts");
  const timescale = readFieldAfterTimes(moov, findBox(moov, trak, "mdia", "mdhd"));
  const edits = await readEdits(moov, trak, timescale);
  const [firstEdit] = edits;
  const editEndTime = Math.max(...edits.map(({ end }) => end));
  const shortestGapSec = handlerType === "soun" ? MIN_PAUSE_SEC : EDIT_TOLERANCE_SEC;
  const track: MovTrack = {
    ...codec,
    ...sizes,
    handlerType,
    timescale,
    stts: await readEntries(view, table("stts"), 8, (at) => ({
      count: uint32(at),
      duration: uint32(at + 4),
    })),
    // Signed in either version: QuickTime writes negative offsets into version 0 tables too.
    ctts:
      ctts &&
      (await readEntries(view, ctts, 8, (at) => ({ count: uint32(at), duration: view.getInt32(at + 4) }))),
    stsc,
    chunkOffsets,
    sampleOffsets: await locateSamples({ stsc, chunkOffsets }, sizes.stsz),
    keyframeSamples: await readKeyframes(view, codec, table("stss"), table("stps")),
    ...(firstEdit && { editMediaTime: firstEdit.start, editDelaySec: firstEdit.shownAtSec }),
    ...(Number.isFinite(editEndTime) && { editEndTime }),
    hasGaps: edits.some((edit, index) => secondsBetween(edits[index - 1], edit, timescale) > shortestGapSec),
  };
  if (handlerType === "soun") return followEdits(track, edits);
  const joined = joinEdits(edits, timescale);
  return joined.length > 1 ? { ...track, edits: joined } : track;
}

/** Reads a table: version and flags, an entry count, the entries. */
async function readEntries<Entry>(
  view: DataView,
  box: Pick<BoxEntry, "body" | "end"> | undefined,
  entrySize: number,
  readEntry: (at: number) => Entry,
): Promise<Entry[]> {
  if (!box || box.end - box.body < 8) return [];
  const first = box.body + 8;
  const count = Math.min(view.getUint32(box.body + 4), Math.floor((box.end - first) / entrySize));
  const entries: Entry[] = [];
  for (let index = 0; index < count; index++) {
    if (index > 0 && index % ENTRIES_PER_TURN === 0) await delay(0);
    entries.push(readEntry(first + index * entrySize));
  }
  return entries;
}

/** QuickTime lists the keyframes of open GOPs apart, in `stps`. */
async function readKeyframes(
  view: DataView,
  { codecFourCC }: CodecDetails,
  stss: BoxEntry | undefined,
  stps: BoxEntry | undefined,
): Promise<number[]> {
  const read = (box?: BoxEntry) => readEntries(view, box, 4, (at) => view.getUint32(at) - 1);
  const closed = await read(stss);
  // A copy may only be cut where every decoder can start.
  const isCopyable = isH264Fourcc(codecFourCC) || isHevcFourcc(codecFourCC);
  if (closed.length === 0 || isCopyable) return closed;
  return [...new Set([...closed, ...(await read(stps))])].sort((a, b) => a - b);
}

const pcmFrameBytes = ({ bitsPerSample = 0, channelCount }: CodecDetails) =>
  Math.max(1, Math.floor(bitsPerSample / 8) * channelCount);

/** QuickTime declares PCM samples as 1 byte long; they are `frameBytes` long. */
async function readSampleSizes(
  view: DataView,
  box: BoxEntry | undefined,
  frameBytes: number,
): Promise<SampleSizes> {
  if (!box || box.end - box.body < 12) return { stsz: new Uint32Array() };
  const declaredSize = view.getUint32(box.body + 4);
  if (declaredSize === 0) {
    const listed = await readEntries(view, { body: box.body + 4, end: box.end }, 4, (at) =>
      view.getUint32(at),
    );
    const stsz = new Uint32Array(listed);
    return { stsz: listed.every((size) => size === 1) ? stsz.fill(frameBytes) : stsz };
  }
  const size = declaredSize === 1 ? frameBytes : declaredSize;
  const count = view.getUint32(box.body + 8);
  return count > COMPACT_SAMPLE_COUNT_THRESHOLD
    ? { stsz: new Uint32Array(), uniformSampleSize: size, totalSampleCount: count }
    : { stsz: new Uint32Array(count).fill(size) };
}

async function locateSamples(
  chunkTables: Pick<MovTrack, "stsc" | "chunkOffsets">,
  sizes: Uint32Array,
): Promise<Float64Array> {
  const offsets = new Float64Array(sizes.length);
  let index = 0;
  for (const chunk of storedChunks(chunkTables, 0, sizes.length)) {
    const end = Math.min(chunk.sampleEnd, sizes.length);
    for (let offset = chunk.offset; index < end; index++) {
      if (index > 0 && index % ENTRIES_PER_TURN === 0) await delay(0);
      offsets[index] = offset;
      offset += sizes[index] ?? 0;
    }
  }
  return offsets.subarray(0, index);
}

/** Lists the edits that show something, in order. One without a length lasts as long as the media. */
async function readEdits(moov: Uint8Array, trak: BoxEntry, timescale: number): Promise<MediaEdit[]> {
  const view = viewOf(moov);
  const elst = findBox(moov, trak, "edts", "elst");
  const entries = await (elst && moov[elst.body] === 1
    ? readEntries(view, elst, 20, (at) => ({
        length: readUint64(view, at),
        start: Number(view.getBigInt64(at + 8)),
      }))
    : readEntries(view, elst, 12, (at) => ({ length: view.getUint32(at), start: view.getInt32(at + 4) })));
  const movieTimescale = readFieldAfterTimes(moov, findBox(moov, rootBox(moov), "mvhd"));
  const edits: MediaEdit[] = [];
  let shownAtSec = 0;
  for (const { length, start } of entries) {
    const seconds = movieTimescale && length / movieTimescale;
    // An empty edit, which only delays the next one, has the media time -1.
    if (start >= 0)
      edits.push({ start, end: seconds > 0 ? start + seconds * timescale : Infinity, shownAtSec });
    shownAtSec += seconds;
  }
  return edits.some(({ end }) => end === Infinity) ? edits.slice(0, 1) : edits;
}

/** Joins edits between which neither the media nor the presentation skips anything. */
function joinEdits(edits: readonly MediaEdit[], timescale: number): MediaEdit[] {
  const joined: MediaEdit[] = [];
  for (const [index, edit] of edits.entries()) {
    const [before, last] = [edits[index - 1], joined.at(-1)];
    if (before && last && isContinued(before, edit, timescale)) last.end = edit.end;
    else joined.push({ ...edit });
  }
  return joined;
}

const isContinued = (before: MediaEdit, edit: MediaEdit, timescale: number) =>
  Math.abs(edit.start - before.end) <= EDIT_TOLERANCE_SEC * timescale &&
  secondsBetween(before, edit, timescale) <= EDIT_TOLERANCE_SEC;

/** How long nothing is shown between two edits. */
const secondsBetween = (before: MediaEdit | undefined, edit: MediaEdit, timescale: number) =>
  before ? edit.shownAtSec - before.shownAtSec - (before.end - before.start) / (timescale || 1) : 0;
