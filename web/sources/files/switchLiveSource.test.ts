// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import type { PlaybackRecordCommand } from "../../realtime/events/playback";
import { activeDamAssetIdAtom, heldRoomAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { getStoredBufferedSource } from "../../streaming/store/publisherRecords";
import { toast } from "../../ui/toast";
import { type BufferedSelection, switchLiveSource } from "./switchLiveSource";

/** What the service does with a switch to a file. */
type Outcome = "confirms" | "refuses" | "fails" | "switches silently" | "ignores";

const sourceOf = (assetId: string, metadataDuration?: number): BufferedSelection => ({
  type: "dam",
  damFile: { assetId, name: assetId, damType: "local", metadataDuration },
});

function openRoom(outcomes: Record<string, Outcome>, outageMs = 0) {
  const record = {
    ...{
      v: 1,
      roomId: "1",
      epoch: 1,
      version: 1,
      assetId: "first",
      kind: "file",
      pipe: "hls",
      state: "paused",
    },
    ...{ anchorPos: 0, anchorServerMs: 0, rate: 1, loop: false, sealed: true },
  };
  setSelectedSource(sourceOf("first"));
  setPublisherRoomId("1", sourceOf("first"));
  return new PlaybackRecordChannel(() => ({
    connected: true,
    emit(_event, body, acknowledge) {
      if (Date.now() < outageMs) return;
      const { action, assetId = "" } = body as PlaybackRecordCommand;
      const outcome = action === "switch" ? outcomes[assetId] : "confirms";
      if (action === "switch" && (outcome === "confirms" || outcome === "switches silently"))
        record.assetId = assetId;
      if (outcome === "confirms") setTimeout(acknowledge, 10, { ok: true, record });
      if (outcome === "refuses") setTimeout(acknowledge, 10, { ok: false, reason: "refused" });
      if (outcome === "fails") setTimeout(acknowledge, 10, { ok: false, reason: "rate_limited" });
    },
  }));
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => vi.useRealTimers());

it.each<[rule: string, picks: Record<string, Outcome>, shown: string, isTold: boolean]>([
  ["a confirmed switch stays", { a: "confirms" }, "a", false],
  ["a refused one goes back, and the service says why", { a: "refuses" }, "first", false],
  ["a failed one goes back with a message", { a: "fails" }, "first", true],
  ["a lost answer is settled by the record", { a: "switches silently" }, "a", false],
  ["a lost request goes back after the second look", { a: "ignores" }, "first", true],
  [
    "quick picks go back to the last confirmed one",
    { a: "confirms", b: "confirms", c: "refuses" },
    "a",
    false,
  ],
  [
    "quick picks go back to the start when none was confirmed",
    { a: "refuses", b: "confirms", c: "refuses" },
    "first",
    false,
  ],
  ["an early failure does not undo a later pick", { a: "fails", b: "confirms" }, "b", false],
])("%s", async (_rule, picks, shown, isTold) => {
  const showError = vi
    .spyOn(toast, "error")
    .mockClear()
    .mockReturnValue(undefined as never);
  const channel = openRoom(picks);
  for (const assetId of Object.keys(picks)) void switchLiveSource(channel, "1", sourceOf(assetId));
  expect(sharedStore.get(activeDamAssetIdAtom)).toBe(Object.keys(picks).at(-1));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([
    sharedStore.get(selectedSourceAtom)?.damFile?.assetId,
    sharedStore.get(activeDamAssetIdAtom),
    getStoredBufferedSource()?.assetId,
  ]).toEqual([shown, shown, shown]);
  expect(showError.mock.calls.length > 0).toBe(isTold);
});

it.each([
  ["a shot after a looped one does", true, 8, true],
  ["a shot after another one doesn't", false, 8, false],
  ["a long film after a looped one doesn't", true, 90, false],
  ["nor does one of unknown length", true, undefined, false],
])("whether the next film loops: %s", async (_rule, loop, duration, isLoopExpected) => {
  const channel = openRoom({ a: "confirms" });
  const control = vi.spyOn(channel, "control");
  const reading = channel.sync("1");
  await vi.advanceTimersByTimeAsync(10);
  const first = await reading;
  if (first?.record) channel.adopt("1", { ...first.record, version: 2, loop });
  void switchLiveSource(channel, "1", sourceOf("a", duration));
  await vi.advanceTimersByTimeAsync(20);
  const isLooped = control.mock.calls.some(([, body]) => body.action === "loop" && body.loop);
  expect(isLooped).toBe(isLoopExpected);
});

it("a switch that was lost in an outage goes back once the room's record can be read", async () => {
  vi.setSystemTime(0);
  vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  const channel = openRoom({}, 28_000);
  void switchLiveSource(channel, "1", sourceOf("a"));
  await vi.advanceTimersByTimeAsync(27_000);
  expect(sharedStore.get(activeDamAssetIdAtom)).toBe("a");
  await vi.advanceTimersByTimeAsync(30_000);
  expect(sharedStore.get(activeDamAssetIdAtom)).toBe("first");
});

it("a switch that works isn't reported as failed when its analytics can't be written", async () => {
  const showError = vi.spyOn(toast, "error").mockReset();
  vi.spyOn(mixpanelService, "getMeetingId").mockImplementationOnce(() => {
    throw new Error("No analytics");
  });
  await Promise.all([
    switchLiveSource(openRoom({ a: "confirms" }), "1", sourceOf("a")),
    vi.advanceTimersByTimeAsync(10),
  ]);
  expect([sharedStore.get(heldRoomAtom)?.former, showError.mock.calls]).toEqual([undefined, []]);
});

it("a refusal selects the presented file again, also when nothing was selected", async () => {
  const channel = openRoom({ a: "refuses" });
  setSelectedSource(null);
  void switchLiveSource(channel, "1", sourceOf("a"));
  await vi.advanceTimersByTimeAsync(10);
  expect([
    sharedStore.get(selectedSourceAtom)?.damFile?.assetId,
    sharedStore.get(activeDamAssetIdAtom),
  ]).toEqual(["first", "first"]);
});

it("a late refusal does not touch the presentation that has followed in another room", async () => {
  const channel = openRoom({ a: "refuses" });
  void switchLiveSource(channel, "1", sourceOf("a"));
  setPublisherRoomId(null);
  setPublisherRoomId("2", sourceOf("a"));
  await vi.advanceTimersByTimeAsync(10);
  expect(sharedStore.get(activeDamAssetIdAtom)).toBe("a");
});
