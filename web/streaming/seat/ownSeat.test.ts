// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { meetingApi } from "../../api/meetingApi";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { onSeatEnd, onSeatRefused, ownSeat } from "./ownSeat";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it("ends a young presentation at a notice only if the presenter has left the meeting", async () => {
  const seat = { video_room_id: 1 } as unknown as PublisherSeat;
  vi.spyOn(meetingApi, "lockPublisherSeat").mockResolvedValue(seat);
  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  testSocket().open("c1");
  const presentation = { pipeline: "engine", source: { streamType: "webrtc" } } as const;
  await ownSeat.take({} as never, presentation, new AbortController().signal);

  // Late news of the presentation before, on another device and in the same room.
  testSocket().emit("stream-superseded", { oldRoomId: "1", reason: "started-elsewhere" });
  expect(ownSeat.record()?.roomId).toBe("1");
  testSocket().emit("stream-superseded", { oldRoomId: "1", reason: "meeting-disconnected" });
  expect(ownSeat.record()).toBeNull();
});

it.each<[reason: "not_allowed" | "audience_gone", isOwnRoom: boolean, endedBy: string]>([
  ["not_allowed", true, "console"],
  ["not_allowed", false, "page"],
  ["audience_gone", true, "page"],
])("ends once what is refused as %s, in the console's own room: %s", async (reason, isOwnRoom, endedBy) => {
  const seat = { video_room_id: 1 } as unknown as PublisherSeat;
  vi.spyOn(meetingApi, "lockPublisherSeat").mockResolvedValue(seat);
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  const presentation = { pipeline: "engine", source: { streamType: "webrtc" } } as const;
  await ownSeat.take({} as never, presentation, new AbortController().signal);
  const ended: string[] = [];
  onSeatEnd(() => void ended.push("page"));
  const leave = onSeatRefused(() => {
    if (isOwnRoom) ended.push("console");
    return isOwnRoom;
  });
  ownSeat.giveUp(reason);
  leave();
  expect(ended).toEqual([endedBy]);
});
