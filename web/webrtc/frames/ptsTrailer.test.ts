import { expect, test } from "vitest";
import { type EncodedFrame, PtsExtractor } from "./extractPts";
import type { PtsExtractNotice } from "./ptsExtractMessages";
import { PTS_RING_SLOTS, PtsRing } from "./ptsRing";
import { appendPtsTrailer, normalizeFps, type PtsTrailer, readPtsTrailer } from "./ptsTrailer";

const payload = Uint8Array.of(9, 8, 7);
const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

function read(frame: Uint8Array): PtsTrailer | null {
  const out: PtsTrailer = { pts: 0, fps: 0, format: "zero-free", bytes: 0 };
  return readPtsTrailer(frame, out) ? out : null;
}

test.each([
  [{ pts: 1.5, fps: 29.97, seq: 5 }, "808080dbc6e081ea9285b68d4b4c5751", 30_000 / 1001],
  [{ pts: 0, fps: 0, seq: 0 }, "80808080808080808080f59c4b4c5751", 0],
])("writes %o in the form that the other programs of this system read", (time, bytes, fps) => {
  const frame = appendPtsTrailer(payload, time) as Uint8Array;
  expect(hex(frame)).toBe(`090807${bytes}`);
  expect(read(frame)).toEqual({ pts: time.pts, fps, format: "zero-free", bytes: 16 });
});

test("does not write a time that doesn't fit", () => {
  expect(read(appendPtsTrailer(payload, { pts: 4_398_046.511103 }) as Uint8Array)?.pts).toBe(
    4_398_046.511103,
  );
  for (const pts of [4_398_046.511104, -1, Number.POSITIVE_INFINITY, Number.NaN]) {
    expect(appendPtsTrailer(payload, { pts })).toBeNull();
  }
});

test("also reads the desktop engine's trailer, and leaves similar bytes alone", () => {
  const desktop = new Uint8Array(15);
  new DataView(desktop.buffer).setFloat64(3, 12.25, true);
  desktop.set([0x34, 0x12, 0xce, 0xfa], 11);
  expect(read(desktop)).toEqual({ pts: 12.25, fps: 0, format: "desktop", bytes: 12 });
  expect(read(desktop.subarray(4))).toBeNull();

  const damaged = appendPtsTrailer(payload, { pts: 3 }) as Uint8Array;
  damaged[5] = (damaged[5] ?? 0) ^ 1;
  expect(read(damaged)).toBeNull();
});

test.each([
  [23.976, 24_000 / 1001],
  [59.94, 60_000 / 1001],
  [24, 24],
  [29.971, 29.971],
  [2097.152, 0],
  [-5, 0],
])("%f frames a second are %f", (given, rate) => expect(normalizeFps(given)).toBe(rate));

const frameOf = (bytes: Uint8Array, timestamp = 0): EncodedFrame => ({
  data: new Uint8Array(bytes).buffer as ArrayBuffer,
  timestamp,
});

test("gives the decoder the payload alone, and reports when times start and stop", () => {
  const notices: PtsExtractNotice[] = [];
  const extractor = new PtsExtractor((notice) => notices.push(notice));
  const strip = (bytes: Uint8Array, timestamp?: number) => {
    const frame = frameOf(bytes, timestamp);
    extractor.strip(frame);
    return [...new Uint8Array(frame.data)];
  };
  expect(strip(appendPtsTrailer(payload, { pts: 2, fps: 25 }) as Uint8Array, 90_000)).toEqual([9, 8, 7]);
  expect(strip(payload)).toEqual([9, 8, 7]);
  const bare = new Uint8Array(20).fill(5);
  expect(strip(bare)).toEqual([...bare]);
  expect(strip(bare)).toEqual([...bare]);
  expect(notices).toEqual([{ type: "pts", pts: 2, rtpTimestamp: 90_000, fps: 25 }, { type: "no-pts" }]);
});

test("finds the last 120 frames in the ring, and never half an entry", () => {
  const buffer = new ArrayBuffer(PtsRing.BYTES);
  const ring = new PtsRing(buffer);
  const find = (rtp: number) => {
    const out = { pts: -1, fps: null };
    return ring.lookupPtsInRing(rtp, out) ? out.pts : null;
  };
  expect(find(0)).toBeNull();
  for (let index = 0; index <= PTS_RING_SLOTS; index++) ring.write(1000 + index, index / 25, 25);
  expect([find(1000), find(1001), find(1000 + PTS_RING_SLOTS)]).toEqual([null, 0.04, 4.8]);

  const values = new Float64Array(buffer);
  const slotOf1001 = 3 + 1;
  values[slotOf1001] = Number.NaN;
  expect(find(1001)).toBeNull();
  expect([...ring.entries()]).toHaveLength(PTS_RING_SLOTS - 1);
});
