import { EventEmitter } from "node:events";
import { expect, it, vi } from "vitest";
import type { ServiceSocket } from "../../realtime/serviceSocket";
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

const socket = new EventEmitter();
vi.mock("../../realtime/socket", async (original) => ({
  ...(await original<typeof import("../../realtime/socket")>()),
  followSocket: (subscribe: (one: ServiceSocket) => () => void) =>
    subscribe(socket as unknown as ServiceSocket),
}));

it("lets a room be pinned again when the connection was lost before the answer", () => {
  const stop = followPin();
  meetingRoomStreams.setIsPinning(true);
  socket.emit("disconnect", "transport close");
  expect(sharedStore.get(isPinningAtom)).toBe(false);
  stop();
  expect(socket.eventNames()).toEqual([]);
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
  socket.emit("pin-room", { roomId: "2" });
  meetingRoomStreams.setActiveRoomId("3");
  mayPin(false);
  expect(sharedStore.get(activeRoomIdAtom)).toBe("2");
  stop();
});
