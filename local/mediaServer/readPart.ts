import { type BoxEntry, findBox, listBoxes, readFieldAfterTimes } from "../../web/media/container/boxes";
import type { Part } from "./fragments";

const IS_NOT_SYNC_SAMPLE = 0x10000;
const find = (bytes: Buffer, top: string, ...path: string[]) => {
  const parent = listBoxes(bytes).find(({ type }) => type === top);
  const box = parent && findBox(bytes, parent, ...path);
  if (!box) throw new Error(`No "${[top, ...path].join("/")}"`);
  return box;
};

export const readTimescale = (init: Buffer): number =>
  readFieldAfterTimes(init, find(init, "moov", "trak", "mdia", "mdhd"));

/** Reads when a fragment of one track begins, how long it is, and whether its first frame is a key frame. */
export function readPart(bytes: Buffer, timescale: number): Part {
  const header = fieldReader(bytes, find(bytes, "moof", "traf", "tfhd"), 8);
  header.skip(0x1, 8);
  header.skip(0x2, 4);
  const usualDuration = header.take(0x8);
  header.skip(0x10, 4);
  const usualFlags = header.take(0x20);

  const run = find(bytes, "moof", "traf", "trun");
  const samples = fieldReader(bytes, run, 8);
  samples.skip(0x1, 4);
  let firstFlags = samples.take(0x4);
  let ticks = 0;
  for (let left = bytes.readUInt32BE(run.body + 4); left > 0; left--) {
    ticks += samples.take(0x100) ?? usualDuration ?? 0;
    samples.skip(0x200, 4);
    const ownFlags = samples.take(0x400);
    firstFlags ??= ownFlags ?? usualFlags;
    samples.skip(0x800, 4);
  }
  const start = Number(bytes.readBigUInt64BE(find(bytes, "moof", "traf", "tfdt").body + 4));
  return {
    bytes,
    startSeconds: start / timescale,
    seconds: ticks / timescale,
    isKey: ((firstFlags ?? 0) & IS_NOT_SYNC_SAMPLE) === 0,
  };
}

/** Reads the optional fields that follow each other in a box, each there if its flag is set. */
function fieldReader(bytes: Buffer, { body }: BoxEntry, offset: number) {
  const flags = bytes.readUInt32BE(body);
  let at = body + offset;
  return {
    skip(flag: number, length: number) {
      if (flags & flag) at += length;
    },
    take(flag: number): number | undefined {
      if (!(flags & flag)) return undefined;
      at += 4;
      return bytes.readUInt32BE(at - 4);
    },
  };
}
