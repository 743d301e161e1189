// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { isDetachedLiveAtom } from "./detachedPipeline";

it("a share that was stopped is not live while the meeting still lists it; the next one in its room is", async () => {
  vi.spyOn(streaming, "giveBackSeat").mockResolvedValue(null);
  const list = (roomId: string | null) => sharedStore.set(ownBufferedScreenshareRoomIdAtom, roomId);
  const isLive = () => sharedStore.get(isDetachedLiveAtom);
  list("5");
  expect(isLive()).toBe(true);
  await streaming.stopStreaming();
  expect(isLive()).toBe(false);
  list(null);
  list("5");
  expect(isLive()).toBe(true);
});
