// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { extrapolatePlaybackState } from "./extrapolation";
import {
  frameCenterFromTime,
  frameIndexAt,
  frameIndexFloor,
  frameStepDuration,
  frameTimeForReaders,
  validFrameDuration,
} from "./frameMath";
import { isNewerRecord, recordPositionAt, roundRestMs, servicePositionAt } from "./playbackRecord";
import { declaredFrameRate, elementToAssetTime, setMediaOffset, storeDeclaredFrameRate } from "./timeMapping";

beforeEach(() => vi.restoreAllMocks());

const T = 1_700_000_000_000;
const record: PlaybackRecord = {
  v: 1,
  roomId: "7",
  epoch: 1,
  version: 1,
  assetId: "a",
  kind: "file",
  pipe: "hls",
  state: "playing",
  anchorPos: 10,
  anchorServerMs: T,
  rate: 1,
  loop: false,
  duration: 20,
  sealed: true,
};

test.each<[string, Partial<PlaybackRecord>, number]>([
  ["plays on from its anchor", {}, 12.5],
  ["wraps in a loop", { loop: true, anchorPos: 38.5, duration: 40 }, 1],
  ["of a short film rests between two rounds", { loop: true, duration: 12.3 }, 0],
  ["of a short film is later by each rest", { loop: true, anchorPos: 1, duration: 1 }, 0.9],
  [
    "of a short film in real time goes round without a rest",
    { loop: true, duration: 11, pipe: "webrtc" },
    1.5,
  ],
  ["stops at the end", { duration: 11 }, 11],
  ["waits for what is not uploaded yet", { availableUntil: 12, sealed: false }, 12],
  ["knows that a complete file goes on", { availableUntil: 12 }, 12.5],
  ["stands while it is paused", { state: "paused" }, 10],
  ["stands when it is no file", { kind: "live" }, 10],
])("a record %s", (_name, change, position) => {
  expect(recordPositionAt({ ...record, ...change }, T + 2500)).toBeCloseTo(position);
});

test("the service knows of no rest between rounds", () => {
  expect(servicePositionAt({ ...record, loop: true, duration: 11 }, T + 2500)).toBeCloseTo(1.5);
});

// The rounds of a film of 4 s begin every 4.3 s.
test.each<[string, number, Partial<PlaybackRecord>, number]>([
  ["on time", 4.1, {}, 200],
  ["ahead of the record", 3.7, {}, 600],
  ["in a later round", 38.5, {}, 200],
  ["behind the others", 4.4, {}, 0],
  ["far behind them", 6.9, {}, 0],
  ["of a long film", 40.1, { duration: 40 }, 0],
  ["after the room has paused", 4.1, { state: "paused" }, 0],
])("a player at the end, %s, rests", (_name, seconds, change, restMs) => {
  const film = { ...record, anchorPos: 0, loop: true, duration: 4, ...change };
  expect(roundRestMs(film, T + seconds * 1000)).toBeCloseTo(restMs);
});

test("records are ordered by epoch, then by version", () => {
  const held = { epoch: 2, version: 9 };
  expect(isNewerRecord({ epoch: 3, version: 1 }, held)).toBe(true);
  expect(isNewerRecord({ epoch: 2, version: 9 }, held)).toBe(false);
  expect(isNewerRecord({ epoch: 1, version: 99 }, held)).toBe(false);
});

test("a seek that pauses stands where it landed; one that plays goes on", () => {
  const seek = { action: "seek", videoTime: 4, updatedAt: T, now: T + 2000 } as const;
  expect(extrapolatePlaybackState({ ...seek, pauseAfterSeek: true }).videoTime).toBe(4);
  expect(extrapolatePlaybackState({ ...seek, duration: 5 }).videoTime).toBe(5);
  expect(extrapolatePlaybackState({ ...seek, updatedAt: 0 }).videoTime).toBe(4);
});

test("frames: a time just before a boundary belongs to the frame behind it", () => {
  expect([0.98, 0.999].map((frames) => frameIndexFloor(frames / 30, 30))).toEqual([0, 1]);
  expect([0.49, 0.51].map((frames) => frameIndexAt(frames / 30, 30))).toEqual([0, 1]);
  expect([1 / 240, 1, 0.004, 1.01].map(validFrameDuration)).toEqual([1 / 240, 1, null, null]);
  const middle = frameCenterFromTime(2, 30) ?? 0;
  expect([middle, frameTimeForReaders(middle, 30)].map((time) => Math.round(time * 30))).toEqual([61, 60]);
  const durations = { at: 2, next: 0.04, prev: 0.02 };
  expect(frameStepDuration(durations, 2.01, "forward", false)).toBe(0.04);
  expect(frameStepDuration(durations, 2.03, "forward", false)).toBeNull();
  expect(frameStepDuration(durations, 2.03, "backward", true)).toBe(0.02);
});

test.each([
  [23.976, 24_000 / 1001],
  [29.97, 30_000 / 1001],
  [59.94, 60_000 / 1001],
  [25, 25],
])("frames are counted right 90 minutes into a film that declares %f fps", (declared, fps) => {
  const video = document.createElement("video");
  storeDeclaredFrameRate(video, [{ frameRate: 0 }, { frameRate: declared }]);
  const frame = Math.floor(5400 * fps);
  expect(frameIndexFloor(frame / fps, declaredFrameRate(video) ?? 0)).toBe(frame);
});

test("an element's time runs ahead of the file's by its media offset", () => {
  const video = document.createElement("video");
  const changes: unknown[] = [];
  video.addEventListener("mediaoffsetchange", (event) => changes.push((event as CustomEvent).detail));
  setMediaOffset(video, 0.0004);
  setMediaOffset(video, 0.2);
  expect(elementToAssetTime(video, 0.1)).toBe(0);
  expect(elementToAssetTime(video, 5)).toBeCloseTo(4.8);
  setMediaOffset(video, 0);
  expect(changes).toEqual([{ previous: 0 }, { previous: 0.2 }]);
});

test("the service's clock is taken from the middle of the round trip, and doesn't jump with the computer's", async () => {
  vi.resetModules();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const clock = await import("./serverClock");
  let monotonic = 0;
  let setForwardBy = 0;
  vi.spyOn(performance, "now").mockImplementation(() => monotonic);
  vi.spyOn(Date, "now").mockImplementation(() => 9000 + monotonic + setForwardBy);
  const answer = (read: () => unknown, roundTripMs = 200) =>
    vi.stubGlobal(
      "fetch",
      vi.fn(async () => {
        monotonic += roundTripMs;
        return Response.json({ timestampMs: read() });
      }),
    );
  const pass = (ms: number) => {
    monotonic += ms;
    return vi.advanceTimersByTimeAsync(1000);
  };
  vi.spyOn(console, "warn").mockImplementation(() => {});

  answer(() => "soon");
  await clock.syncServerClock();
  expect([clock.isServerClockSynced(), clock.serverNow()]).toEqual([false, 9200]);
  answer(() => 5000 + monotonic - 100);
  clock.acquireServerClock();
  await pass(0);
  expect([clock.isServerClockSynced(), clock.serverNow()]).toEqual([true, 5400]);

  setForwardBy = 40_000;
  expect(clock.serverNow()).toBe(5400);
  await pass(5000);
  expect(fetch).toHaveBeenCalledTimes(2);
  // The monotonic clock has stood still while the computer slept.
  answer(() => 45_000 + monotonic - 100);
  setForwardBy = 80_000;
  await pass(5000);
  expect(clock.serverNow()).toBe(45_000 + monotonic);

  // It sleeps again. The first request takes four seconds, nearly all of them before the service reads its clock.
  answer(() => 90_000 + monotonic, 4000);
  setForwardBy = 125_000;
  await pass(5000);
  expect(clock.serverNow()).toBe(92_000 + monotonic);
  answer(() => 90_000 + monotonic - 100);
  await pass(5000);
  expect(clock.serverNow()).toBe(90_000 + monotonic);
  answer(() => 90_000 + monotonic, 4000);
  await pass(60_000);
  expect(fetch).toHaveBeenCalled();
  expect(clock.serverNow()).toBe(90_000 + monotonic);
  clock.releaseServerClock();
  vi.useRealTimers();
});
