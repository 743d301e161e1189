import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import { WatchSession } from "./watchSession";

let events: string[] = [];
let session: WatchSession;

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  session = new WatchSession();
  vi.spyOn(mixpanelService, "track").mockImplementation((event, properties = {}, options = {}) => {
    const { streamId, duration, watchResumes, startReason, endReason } = properties;
    const unloading = options.unloading || undefined;
    const details = { duration, watchResumes, startReason, endReason, unloading };
    const name = event.includes("Start") ? "start" : "stop";
    events.push(`${name} ${streamId} ${JSON.stringify(details).replaceAll('"', "")}`);
  });
});
afterEach(() => void vi.useRealTimers());

const picture = (streamId: string, roomId = "1") => ({
  watchKey: `${roomId}:${streamId}`,
  roomId,
  meetingId: "demo",
  streamId,
  analytics: {},
});
const shown = { waitedMs: 5 };

test("counts a video that comes back in time as one visit, and its interruptions", () => {
  session.start(picture("a"), shown);
  vi.advanceTimersByTime(10_000);
  session.end({ mayReturn: true });
  vi.advanceTimersByTime(4_000);
  session.start(picture("a"), shown);
  vi.advanceTimersByTime(6_000);
  session.end({ mayReturn: true });
  expect(events).toEqual(["start a {}"]);
  vi.advanceTimersByTime(5_000);
  expect(events).toEqual(["start a {}", "stop a {duration:20,watchResumes:1}"]);
});

test("another video ends the visit before its own begins, also in another room with the same number", () => {
  session.start(picture("a"), shown);
  vi.advanceTimersByTime(2_000);
  session.end({ mayReturn: true });
  session.start(picture("a", "2"), shown);
  session.end({ mayReturn: false });
  expect(events).toEqual(["start a {}", "stop a {duration:2}", "start a {}", "stop a {duration:0}"]);
});

test("reports the visit when the page unloads, and begins a new one when it returns", () => {
  session.start(picture("a"), shown);
  session.end({ mayReturn: true });
  session.start(picture("b"), shown);
  session.end({ mayReturn: true });
  session.flush(true);
  session.start(picture("b"), { startReason: "bfcache-restore" });
  session.end({ mayReturn: false, endReason: "bfcache", isUnloading: true });
  vi.advanceTimersByTime(60_000);
  expect(events).toEqual([
    "start a {}",
    "stop a {duration:0}",
    "start b {}",
    "stop b {duration:0,unloading:true}",
    "start b {startReason:bfcache-restore}",
    "stop b {duration:0,endReason:bfcache,unloading:true}",
  ]);
});
