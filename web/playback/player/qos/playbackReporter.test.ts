// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mixpanelService } from "../../../analytics/service";
import { PlaybackReporter } from "./playbackReporter";

let events: Record<string, unknown>[];

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  vi.spyOn(mixpanelService, "track").mockImplementation((name, props, options) => {
    events.push({ name: name.replace("meetingRoomDAMPlayback", ""), ...props, ...options });
  });
});
afterEach(() => {
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
});

/** A player that shows 25 frames a second for `seconds`. Returns the function that ends it. */
function play(assetId: string, seconds: number) {
  const quality = { droppedVideoFrames: 1, totalVideoFrames: 40 };
  const state = { paused: false, buffered: { length: 0 }, getVideoPlaybackQuality: () => ({ ...quality }) };
  const video = Object.assign(new EventTarget(), state) as unknown as HTMLVideoElement;
  const lifetime = new AbortController();
  const reporter = new PlaybackReporter(video, lifetime.signal);
  reporter.trackElementQos({});
  reporter.open({ roomId: "7", assetId, lowLatency: false, drm: false, drmSystems: [] });
  quality.totalVideoFrames += 25 * seconds;
  vi.advanceTimersByTime(seconds * 1000);
  return () => lifetime.abort();
}

const transition = (type: string, persisted: boolean) =>
  window.dispatchEvent(new PageTransitionEvent(type, { persisted }));

test("a player that is re-created within 5 s continues its session; another asset or a later one does not", () => {
  play("a", 31)();
  vi.advanceTimersByTime(4000);
  play("a", 2)();
  play("b", 6)();
  play("a", 1)();
  vi.advanceTimersByTime(5000);
  expect(events).toMatchObject([
    { name: "Sample", assetId: "a", duration: 30 },
    { name: "Summary", assetId: "a", playedSeconds: 37, totalFrames: 825, droppedFrames: 0 },
    { name: "Summary", assetId: "b", playedSeconds: 6 },
    { name: "Summary", assetId: "a", playedSeconds: 1 },
  ]);
});

test("leaving the page reports every session at once, and coming back from its cache starts a new one", () => {
  play("a", 1)();
  const end = play("b", 2);
  transition("pagehide", true);
  transition("pageshow", true);
  vi.advanceTimersByTime(3000);
  transition("pagehide", false);
  end();
  vi.advanceTimersByTime(5000);
  expect(events).toMatchObject([
    { assetId: "a", unloading: true },
    { assetId: "b", unloading: true, endReason: "bfcache", playedSeconds: 2 },
    { assetId: "b", unloading: true, startReason: "bfcache-restore", playedSeconds: 3 },
  ]);
});
