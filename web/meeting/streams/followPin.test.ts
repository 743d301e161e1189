// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import {
  activeRoomIdAtom,
  EMPTY_STAGE,
  isPinningAtom,
  meetingPermissionsAtom,
  NO_MEETING_PERMISSIONS,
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
