// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { toast } from "../../ui/toast";
import { withdrawExpiredFiles } from "./withdrawExpiredFiles";

vi.mock("../../playback/sync/serverClock", () => ({
  serverNow: () => Date.now(),
  isServerClockSynced: () => true,
}));

const film = (assetId: string, expiresAt: number): SelectedSource => ({
  type: "dam",
  damFile: { assetId, name: assetId, damType: "local", expiresAt },
});

it("ends the presentation of a file that has expired, and leaves the next one selected", async () => {
  vi.useFakeTimers({ now: 0 });
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  const warn = vi.spyOn(toast, "warning").mockReturnValue();
  const next = film("next", 200_000);
  setPublisherRoomId("1", film("a", 100_000));
  setSelectedSource(next);
  const end = withdrawExpiredFiles();
  await vi.advanceTimersByTimeAsync(99_000);
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("1");
  await vi.advanceTimersByTimeAsync(1_000);
  expect([sharedStore.get(publisherRoomIdAtom), sharedStore.get(selectedSourceAtom)]).toEqual([null, next]);
  await vi.advanceTimersByTimeAsync(100_000);
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
  expect(warn, "only the end of a presentation is news").toHaveBeenCalledOnce();
  end();
  vi.useRealTimers();
});
