// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { withdrawExpiredFiles } from "./withdrawExpiredFiles";

vi.mock("../../playback/sync/serverClock", () => ({
  serverNow: () => Date.now(),
  isServerClockSynced: () => true,
}));

const film = (assetId: string, expiresAt: number): SelectedSource => ({
  type: "dam",
  damFile: { assetId, name: assetId, damType: "local", expiresAt },
});

it("takes an expired file off the selection, but not off the air", async () => {
  vi.useFakeTimers({ now: 0 });
  const shown = film("a", 100_000);
  setPublisherRoomId("1", shown);
  setSelectedSource(shown);
  const end = withdrawExpiredFiles();
  await vi.advanceTimersByTimeAsync(200_000);
  expect([sharedStore.get(publisherRoomIdAtom), sharedStore.get(selectedSourceAtom)]).toEqual(["1", shown]);
  setPublisherRoomId(null);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
  end();
  vi.useRealTimers();
});
