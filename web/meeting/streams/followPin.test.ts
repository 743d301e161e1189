// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  EMPTY_STAGE,
  isPinningAtom,
  meetingPermissionsAtom,
  NO_MEETING_PERMISSIONS,
  pinModeAtom,
  stageRoomAtom,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { followPin } from "./followPin";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { nextStage } from "./stageRoom";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it("lets a room be pinned again when the connection was lost before the answer", () => {
  const stop = followPin();
  connectWebSocket("iris");
  testSocket().open("a");
  meetingRoomStreams.setIsPinning(true);
  testSocket().lose();
  expect(sharedStore.get(isPinningAtom)).toBe(false);
  stop();
});

it("pins the next room of a presenter whom this participant has pinned, but nobody else's", () => {
  const stop = followPin();
  sharedStore.set(userCell, { id: "iris", email: "" });
  connectWebSocket("iris");
  testSocket().open("a");
  const list = [{ roomId: "1", presenterId: "ben" }];
  const start = (userId: string, roomId: string) =>
    deliver("stream-started", { userId, roomId, userName: userId, streamType: "webrtc" });
  const pin = vi.fn();
  testSocket().on("pin-room", pin);
  for (const pinnedBy of ["noel", "iris"]) {
    sharedStore.set(stageRoomAtom, nextStage(EMPTY_STAGE, { type: "listed", list }, 0));
    deliver("pin-room", { roomId: "1", pinnedBy });
    deliver("pin-room", null);
    start("ann", "2");
    expect(pin).not.toHaveBeenCalled();
    start("ben", "3");
  }
  expect(pin.mock.calls).toEqual([[{ pinnedBy: "iris", roomId: "3" }]]);
  sharedStore.set(userCell, null);
  stop();
});

const mayPin = (canPinStream: boolean) =>
  sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canPinStream });

it("takes a viewer who can't choose any more back to the pinned room", () => {
  const stop = followPin();
  const list = ["1", "2", "3"].map((roomId) => ({ roomId, presenterId: `presenter ${roomId}` }));
  sharedStore.set(stageRoomAtom, nextStage(EMPTY_STAGE, { type: "listed", list }, 0));
  mayPin(true);
  meetingRoomStreams.setActiveRoomId("3");
  mayPin(false);
  expect(sharedStore.get(activeRoomIdAtom), "nothing is pinned").toBe("3");
  mayPin(true);
  deliver("pin-room", { roomId: "2" });
  meetingRoomStreams.setActiveRoomId("3");
  mayPin(false);
  expect(sharedStore.get(activeRoomIdAtom)).toBe("2");
  stop();
});

it("stays with what is shown once the pin isn't followed, and goes back to it", () => {
  const stop = followPin();
  const rooms = (...ids: string[]) => ids.map((roomId) => ({ roomId, presenterId: `presenter ${roomId}` }));
  sharedStore.set(stageRoomAtom, nextStage(EMPTY_STAGE, { type: "listed", list: rooms("1", "2") }, 0));
  deliver("pin-room", { roomId: "2" });
  const toggle = () => {
    meetingRoomStreams.togglePinMode();
    return [sharedStore.get(pinModeAtom), sharedStore.get(activeRoomIdAtom)];
  };
  expect(toggle()).toEqual([false, "2"]);
  meetingRoomStreams.setActiveRoomId("1");
  expect(toggle()).toEqual([true, "2"]);
  stop();
});
