import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FirstPictureSnapshot, FirstPictureTracker } from "./firstPictureTracker";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

function open() {
  const pictures: Record<string, unknown>[] = [];
  const reports: Record<string, unknown>[] = [];
  const tracker = new FirstPictureTracker({
    track: (_event, properties) => pictures.push(properties),
    report: (report) => reports.push(report),
  });
  return { tracker, pictures, reports };
}

test("each wait for a video is timed once, from the first request on", () => {
  const { tracker, pictures, reports } = open();
  tracker.want("1", "subscribe");
  vi.advanceTimersByTime(900);
  tracker.want("1", "subscribe");
  tracker.connecting("1");
  vi.advanceTimersByTime(300);
  tracker.firstFrame("2");
  tracker.firstFrame("1");
  tracker.want("1", "subscribe");
  tracker.want("1", "source_switch");
  vi.advanceTimersByTime(50);
  tracker.firstFrame("1");
  vi.advanceTimersByTime(60_000);
  expect(pictures).toEqual([
    { roomId: "1", trigger: "subscribe", timeToFirstPictureMs: 1200, attempts: 1 },
    { roomId: "1", trigger: "source_switch", timeToFirstPictureMs: 50, attempts: 0 },
  ]);
  expect(reports).toEqual([]);
});

const connected: FirstPictureSnapshot = { connected: true, bytesReceived: 5, framesDecoded: 0 };

test.each<[string, FirstPictureSnapshot | undefined, object]>([
  ["refused", undefined, { reason: "watch_refused", phase: "watch", httpStatus: 403 }],
  ["not decoded", connected, { reason: "no_decode", phase: "media", bytesReceived: 5 }],
  ["no way through", { ...connected, iceState: "failed" }, { reason: "ice_failed", iceState: "failed" }],
  ["nothing came", { ...connected, bytesReceived: 0 }, { reason: "no_media" }],
])("a room that never starts is reported once with its reason: %s", (_what, snapshot, report) => {
  const { tracker, reports } = open();
  tracker.setSnapshotReader(() => snapshot);
  tracker.want("1", "subscribe");
  tracker.failed("1", "watch_refused", 403);
  vi.advanceTimersByTime(15_000);
  tracker.want("1", "subscribe");
  vi.advanceTimersByTime(60_000);
  expect(reports).toHaveLength(1);
  expect(reports[0]).toMatchObject({ roomId: "1", waitedMs: 15_000, ...report });
});
