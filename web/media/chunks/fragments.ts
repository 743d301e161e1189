// FFmpeg writes every chunk as if it were a file of its own, starting at 0. The functions here edit the
// fragments in place so that segments made apart line up on one timeline.
import {
  type BoxEntry,
  childBoxes,
  findBox,
  handlerTypeOf,
  listBoxes,
  readFieldAfterTimes,
  readUint64,
  viewOf,
} from "../container/boxes";
import type { Bytes } from "../container/sourceFile";

/** A first sample that is longer by more than this is meant to be. */
const MAX_STRETCH_SEC = 0.05;
const TRUN = {
  dataOffset: 0x1,
  firstSampleFlags: 0x4,
  duration: 0x100,
  size: 0x200,
  flags: 0x400,
  offset: 0x800,
};

/** One track's part of a fragment. */
export interface TrackFragment {
  view: DataView;
  trackId: number;
  handlerType: string;
  timescale: number;
  tfdt?: BoxEntry;
  runs: TrunLayout[];
}

/** Where a trun keeps each sample's fields; a list is empty when the trun does not carry that field. */
interface TrunLayout {
  versionAt: number;
  durationsAt: number[];
  compositionOffsetsAt: number[];
}

type TrackInfo = Pick<TrackFragment, "trackId" | "handlerType" | "timescale">;

/** Splits off the ftyp and moov. Returns undefined when the bytes start with the fragment, or have none. */
export function splitInitSegment(bytes: Bytes): { init: Bytes; segment: Bytes } | undefined {
  const start = listBoxes(bytes).find((box) => box.type === "moof")?.start;
  return start ? { init: bytes.subarray(0, start), segment: bytes.subarray(start) } : undefined;
}

/**
 * Takes a fragmented MP4 with its moov, or with its init segment apart. Fragments of tracks that the moov does not
 * describe are left out.
 */
export function listTrackFragments(bytes: Uint8Array, init = bytes): TrackFragment[] {
  const view = viewOf(bytes);
  const tracks = trackInfoById(init);
  return boxesBelow(bytes, "moof", "traf").flatMap((traf) => {
    const tfhd = findBox(bytes, traf, "tfhd");
    const track = tfhd && tracks.get(view.getUint32(tfhd.body + 4));
    if (!track) return [];
    const truns = childBoxes(bytes, traf).filter((box) => box.type === "trun");
    return {
      ...track,
      view,
      tfdt: findBox(bytes, traf, "tfdt"),
      runs: truns.map((trun) => parseTrunLayout(view, trun)),
    };
  });
}

const boxesBelow = (bytes: Uint8Array, parentType: string, type: string) =>
  listBoxes(bytes)
    .filter((box) => box.type === parentType)
    .flatMap((parent) => childBoxes(bytes, parent).filter((box) => box.type === type));

function trackInfoById(init: Uint8Array): Map<number, TrackInfo> {
  const tracks = boxesBelow(init, "moov", "trak").map((trak) => ({
    trackId: readFieldAfterTimes(init, findBox(init, trak, "tkhd")),
    timescale: readFieldAfterTimes(init, findBox(init, trak, "mdia", "mdhd")),
    handlerType: handlerTypeOf(init, trak),
  }));
  return new Map(
    tracks.filter(({ trackId, timescale }) => trackId && timescale).map((track) => [track.trackId, track]),
  );
}

/** When the first video frame is shown, in seconds of the fragments' own timeline. */
export function firstFrameTime(fragments: TrackFragment[]): number | undefined {
  const video = fragments.find(({ handlerType, runs }) => handlerType === "vide" && runs.length > 0);
  if (!video?.tfdt) return undefined;
  const { view, tfdt, timescale, runs } = video;
  const offsetAt = runs[0]?.compositionOffsetsAt[0];
  const compositionOffset = offsetAt === undefined ? 0 : view.getInt32(offsetAt);
  return (readDecodeTime(view, tfdt) + compositionOffset) / timescale;
}

/** Sets a last sample that lasts more than twice the one before it back to that length. Returns how many. */
export function fixStretchedLastSamples(fragments: TrackFragment[]): number {
  let changed = 0;
  for (const { view, runs } of fragments) {
    for (const { durationsAt } of runs) {
      const [previousAt, lastAt] = durationsAt.slice(-2);
      if (previousAt === undefined || lastAt === undefined) continue;
      const previous = view.getUint32(previousAt);
      if (previous === 0 || view.getUint32(lastAt) <= 2 * previous) continue;
      view.setUint32(lastAt, previous);
      changed++;
    }
  }
  return changed;
}

/**
 * When the audio starts first, FFmpeg lengthens the first video frame by the difference. Undoes that, and
 * returns the seconds taken off. Without `expectedSec`, the second frame's duration is expected.
 */
export function fixFirstSampleDuration(fragments: TrackFragment[], expectedSec?: number): number {
  const video = fragments.find(({ handlerType, runs }) => handlerType === "vide" && runs.length > 0);
  const [firstAt, secondAt] = video?.runs[0]?.durationsAt ?? [];
  if (!video || firstAt === undefined) return 0;
  const { view, timescale } = video;
  const second = secondAt === undefined ? 0 : view.getUint32(secondAt);
  const expected = expectedSec === undefined ? second : Math.round(expectedSec * timescale);
  const stretchSec = (view.getUint32(firstAt) - expected) / timescale;
  if (expected <= 0 || stretchSec <= 0 || stretchSec > MAX_STRETCH_SEC) return 0;
  view.setUint32(firstAt, expected);
  return stretchSec;
}

/** Moves each track's decode time, never below 0. */
export function shiftTfdt(fragments: TrackFragment[], videoSec: number, audioSec: number): void {
  for (const { view, tfdt, trackId, handlerType, timescale } of fragments) {
    if (!tfdt) continue;
    const at = tfdt.body + 4;
    const ticks = Math.round((handlerType === "soun" ? audioSec : videoSec) * timescale);
    const time = Math.max(0, readDecodeTime(view, tfdt) + ticks);
    if (hasWideTime(view, tfdt)) view.setBigUint64(at, BigInt(time));
    else if (time <= 0xffffffff) view.setUint32(at, time);
    else console.warn(`[fmp4-tfdt] track ${trackId}: decode time overflows a v0 tfdt — left unshifted`);
  }
}

/** Shows every video frame `seconds` earlier, which does the work of the edit list that a segment cannot carry. */
export function shiftCompositionOffsets(fragments: TrackFragment[], seconds: number): void {
  for (const { view, runs, handlerType, timescale } of fragments) {
    const ticks = Math.round(seconds * timescale);
    if (handlerType !== "vide" || ticks === 0) continue;
    for (const { versionAt, compositionOffsetsAt } of runs) {
      for (const at of compositionOffsetsAt) view.setInt32(at, view.getInt32(at) - ticks);
      // Only version 1 has signed offsets.
      if (compositionOffsetsAt.length > 0) view.setUint8(versionAt, 1);
    }
  }
}

const hasWideTime = (view: DataView, tfdt: BoxEntry) => view.getUint8(tfdt.body) === 1;

const readDecodeTime = (view: DataView, tfdt: BoxEntry) =>
  hasWideTime(view, tfdt) ? readUint64(view, tfdt.body + 4) : view.getUint32(tfdt.body + 4);

function parseTrunLayout(view: DataView, trun: BoxEntry): TrunLayout {
  const flags = view.getUint32(trun.body);
  const sizeOf = (...fields: number[]) => 4 * fields.filter((field) => flags & field).length;
  const firstRecord = trun.body + 8 + sizeOf(TRUN.dataOffset, TRUN.firstSampleFlags);
  const recordSize = sizeOf(TRUN.duration, TRUN.size, TRUN.flags, TRUN.offset);
  const count = Math.min(view.getUint32(trun.body + 4), Math.floor((trun.end - firstRecord) / recordSize));
  const positions = (field: number, inRecord: number) =>
    flags & field
      ? Array.from({ length: count }, (_, sample) => firstRecord + sample * recordSize + inRecord)
      : [];
  return {
    versionAt: trun.body,
    durationsAt: positions(TRUN.duration, 0),
    compositionOffsetsAt: positions(TRUN.offset, recordSize - 4),
  };
}
