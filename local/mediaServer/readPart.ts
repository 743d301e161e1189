import { findBox, listBoxes, readFieldAfterTimes } from "../../web/media/container/boxes";
import { readTrackRun } from "../../web/media/container/trackRun";
import type { Part } from "./fragments";

const IS_NOT_SYNC_SAMPLE = 0x10000;

const findIn = (bytes: Buffer, top: string, ...path: string[]) => {
  const parent = listBoxes(bytes).find(({ type }) => type === top);
  return parent && findBox(bytes, parent, ...path);
};

export const readTimescale = (init: Buffer): number =>
  readFieldAfterTimes(init, findIn(init, "moov", "trak", "mdia", "mdhd"));

/** Reads when a fragment of one track begins, how long it is, and whether its first frame is a key frame. */
export function readPart(bytes: Buffer, timescale: number): Part {
  const traf = findIn(bytes, "moof", "traf");
  const run = traf && readTrackRun(bytes, traf);
  if (!run) throw new Error("The fragment has no samples");
  const samples = [...run.samples];
  return {
    bytes,
    startSeconds: run.decodeTime / timescale,
    seconds: samples.reduce((sum, { duration = 0 }) => sum + duration, 0) / timescale,
    isKey: ((samples[0]?.flags ?? 0) & IS_NOT_SYNC_SAMPLE) === 0,
  };
}
