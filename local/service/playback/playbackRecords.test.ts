/*
 * Checks what time does to a record and how epochs and versions are counted. Fake timers drive
 * both `Date.now()` and the timeouts in `openPlaybackRecords`, so deadlines can be tested to the
 * millisecond.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTable } from "../core/jsonTables";
import { type NewRecord, openPlaybackRecords } from "./playbackRecords";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function playing(source: Partial<NewRecord>) {
  const records = openPlaybackRecords(openTable(), () => {});
  records.begin("7", {
    assetId: "clip",
    pipe: "hls",
    sealed: true,
    duration: 20,
    state: "playing",
    ...source,
  });
  return records;
}

it.each<[string, Partial<NewRecord>, string]>([
  ["a complete file ends", {}, "ended"],
  ["a looping file doesn't end", { loop: true }, "playing"],
  ["a file that still grows doesn't end", { sealed: false }, "playing"],
])("%s", (_rule, source, state) => {
  const records = playing(source);
  vi.advanceTimersByTime(19_999);
  expect(records.get("7")?.state).toBe("playing");
  vi.advanceTimersByTime(1);
  // Only the end writes a new anchor. The other two keep 0, since a playing position is derived
  // from the anchor and the clock.
  expect(records.get("7")).toMatchObject({ state, anchorPos: state === "ended" ? 20 : 0 });
});

it("stalls a real-time file where its publisher was last heard, not counting a pause", () => {
  const records = playing({ pipe: "webrtc", state: "paused" });
  vi.advanceTimersByTime(60_000);
  // Starting from a pause resets the time last heard, so the minute before doesn't count. The
  // acknowledgement 5 s later moves the stall to 11 s after the start, ahead of the file's end at
  // 20 s.
  records.change("7", { state: "playing", anchorServerMs: Date.now() });
  vi.advanceTimersByTime(5_000);
  records.hearPublisher("7");
  vi.advanceTimersByTime(5_999);
  expect(records.get("7")?.state).toBe("playing");
  vi.advanceTimersByTime(1);
  expect(records.get("7")).toMatchObject({ state: "stalled", anchorPos: 5, version: 3 });
});

it("raises the epoch after a removal, and the version only with a change", () => {
  const records = playing({});
  // The clock stands still between both `begin` calls, so the next epoch comes from adding one,
  // not from the time.
  const epoch = records.remove("7")?.epoch ?? 0;
  records.begin("7", { assetId: "next", pipe: "hls", sealed: false });
  records.change("7", { sealed: false, availableUntil: undefined });
  vi.advanceTimersByTime(60_000);
  expect(records.get("7")).toMatchObject({ epoch: epoch + 1, version: 1, state: "paused" });
});
