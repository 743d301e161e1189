import { expect, test } from "vitest";
import { createRtpClock, rtpOfMediaTime } from "./rtpClock";

test("gives a redrawn frame a media time that names its RTP timestamp and keeps rising when that wraps", () => {
  const timestampOf = createRtpClock();
  const rtps = [2 ** 32 - 3001, 2, 3005];
  const times = rtps.map((rtpTimestamp) => timestampOf({ timestamp: 7, metadata: () => ({ rtpTimestamp }) }));
  expect(times.map((time) => rtpOfMediaTime(time / 1_000_000))).toEqual(rtps);
  expect(times).toEqual(times.toSorted((a, b) => a - b));
  expect(timestampOf({ timestamp: 7 })).toBe(7);
});
