/*
 * Feeds FrameTimes frames at made-up moments of a fake clock and checks which file time it names
 * for an RTP timestamp.
 */
import { expect, test } from "vitest";
import { FrameTimes } from "./frameTimes";

function framesAt(...frames: [atMs: number, fileTime: number | undefined][]) {
  let nowMs = 0;
  const times = new FrameTimes(() => nowMs);
  for (const [atMs, fileTime] of frames) {
    nowMs = atMs;
    times.capture(fileTime, () => {});
  }
  return times;
}

test("finds a frame by its RTP timestamp, also across the timestamp's wrap", () => {
  const times = framesAt([1000, undefined], [1033, 7.5], [1041, 7.54]);
  times.noteSenderReport(90, 1040);
  // For 1034 this is 90 - 540 = -450, wrapped to 4294966846. The lookup must turn that back into 6
  // ms before the report, nearest to the frame at 1033.
  const rtpAt = (ms: number) => (90 + (ms - 1040) * 90) >>> 0;
  expect([1000, 1034, 1040].map((ms) => times.fileTimeAt(rtpAt(ms)))).toEqual([undefined, 7.5, 7.54]);
});

test("before the first sender report, names a time only while the file stands still", () => {
  expect(framesAt([1000, 7.5], [1033, 7.5]).fileTimeAt(5)).toBe(7.5);
  expect(framesAt([1000, 7.5], [1033, 7.54]).fileTimeAt(5)).toBeUndefined();
});
