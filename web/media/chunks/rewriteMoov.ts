import {
  type BoxEntry,
  childBoxes,
  findBox,
  handlerTypeOf,
  MOOV_CONTAINER_TYPES,
  readFieldAfterTimes,
  rootBox,
  viewOf,
} from "../container/boxes";
import type { Bytes } from "../container/sourceFile";

/** Tables that count the whole file's samples. Left in place, they would mark the wrong frames as keyframes. */
const PER_SAMPLE_TABLES = new Set("stts stsz stsc stco co64 stss ctts stps sbgp sgpd sdtp cslg".split(" "));

/** Where the duration lies in the body of each header box, in version 0 and in version 1. */
const DURATION_OFFSETS = { mvhd: [16, 24], tkhd: [20, 28], mdhd: [16, 24] } as const;

export interface TrackPatch {
  /** The boxes that replace the track's per-sample tables. */
  tables: Uint8Array[];
  durationTicks: number;
  durationSec: number;
}

export const byteLength = (parts: readonly Uint8Array[]) => parts.reduce((sum, part) => sum + part.length, 0);

export function concatBytes(parts: readonly Uint8Array[]): Bytes {
  const joined = new Uint8Array(byteLength(parts));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

export function boxHeader(type: string, bodyLength: number): Bytes {
  const header = Uint8Array.from(`    ${type}`, (character) => character.charCodeAt(0));
  viewOf(header).setUint32(0, 8 + bodyLength);
  return header;
}

export function writeBox(type: string, parts: readonly Uint8Array[]): Bytes {
  const body = concatBytes(parts);
  return concatBytes([boxHeader(type, body.length), body]);
}

/** The position of the first such track among the moov's tracks, or -1. */
export function findTrackIndexByHandler(moov: Uint8Array, handlerType: string): number {
  return listTraks(moov).findIndex((trak) => handlerTypeOf(moov, trak) === handlerType);
}

/**
 * Writes a moov that keeps only the patched tracks (keyed by position), without edit lists. Everything that
 * describes the codec is copied byte for byte.
 */
export function rewriteMoov(moov: Uint8Array, patches: ReadonlyMap<number, TrackPatch>): Bytes {
  const root = rootBox(moov);
  const ticksPerSecond = movieTimescale(moov);
  const trakStarts = listTraks(moov).map((trak) => trak.start);
  const movieSec = Math.max(...[...patches.values()].map((patch) => patch.durationSec));

  const rewrite = (box: BoxEntry, patch?: TrackPatch): Uint8Array[] => {
    const { type } = box;
    if (type === "edts" || PER_SAMPLE_TABLES.has(type)) return [];
    if (type === "trak" && !patch) {
      const own = patches.get(trakStarts.indexOf(box.start));
      return own ? rewrite(box, own) : [];
    }
    if (type === "mvhd") return [withDuration(moov, box, type, Math.ceil(movieSec * ticksPerSecond))];
    if (type === "tkhd" && patch) {
      return [withDuration(moov, box, type, Math.ceil(patch.durationSec * ticksPerSecond))];
    }
    if (type === "mdhd" && patch) return [withDuration(moov, box, type, patch.durationTicks)];
    // QuickTime's "meta" has no version and flags, so its children cannot be walked; nothing in it changes.
    if (!MOOV_CONTAINER_TYPES.has(type) || type === "meta") return [moov.subarray(box.start, box.end)];

    const children = childBoxes(moov, box).flatMap((child) => rewrite(child, patch));
    return [writeBox(type, type === "stbl" && patch ? [...children, ...patch.tables] : children)];
  };
  return concatBytes(rewrite(root));
}

/** 0 when the moov has no header of its own. */
export const movieTimescale = (moov: Uint8Array) =>
  readFieldAfterTimes(moov, findBox(moov, rootBox(moov), "mvhd"));

/** A box of a moov; `path` names the containers above it, from "moov" on. */
export interface MoovBox {
  type: string;
  offset: number;
  size: number;
  headerSize: number;
  path: string[];
  isContainer: boolean;
}

/** Lists every box of a moov, each container before what it holds. @public */
export function listMoovBoxes(moov: Uint8Array): MoovBox[] {
  const listBelow = (parent: BoxEntry, path: string[]): MoovBox[] =>
    childBoxes(moov, parent).flatMap((box) => {
      const { type, start, body, end } = box;
      const isContainer = MOOV_CONTAINER_TYPES.has(type);
      const entry = { type, offset: start, size: end - start, headerSize: body - start, path, isContainer };
      return isContainer ? [entry, ...listBelow(box, [...path, type])] : [entry];
    });
  return listBelow(rootBox(moov), ["moov"]);
}

const listTraks = (moov: Uint8Array) => childBoxes(moov, rootBox(moov)).filter((box) => box.type === "trak");

function withDuration(
  moov: Uint8Array,
  box: BoxEntry,
  type: keyof typeof DURATION_OFFSETS,
  ticks: number,
): Bytes {
  const copy = new Uint8Array(moov.subarray(box.start, box.end));
  const body = box.body - box.start;
  const [narrowAt, wideAt] = DURATION_OFFSETS[type];
  if (copy[body] === 1) viewOf(copy).setBigUint64(body + wideAt, BigInt(ticks));
  else viewOf(copy).setUint32(body + narrowAt, ticks);
  return copy;
}
