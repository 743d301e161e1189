import { EventEmitter } from "node:events";
import { expect, it, onTestFinished, vi } from "vitest";
import type { ServiceSocket } from "../../realtime/serviceSocket";
import { activeRoomIdAtom, isPinningAtom, liveRoomIdsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../state/meetingRoomStreams";
import { followPin } from "./followPin";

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

it("shows a pinned room that the list names only later, and then leaves the viewer's own choice alone", async () => {
  onTestFinished(followPin());
  const stageAfterList = async (...rooms: string[]) => {
    sharedStore.set(liveRoomIdsAtom, rooms);
    await Promise.resolve();
    return sharedStore.get(activeRoomIdAtom);
  };
  sharedStore.set(activeRoomIdAtom, "1");
  await stageAfterList("1");
  socket.emit("pin-room", { roomId: "2" });
  expect(await stageAfterList("1", "2")).toBe("2");
  sharedStore.set(activeRoomIdAtom, "1");
  expect(await stageAfterList("1", "2", "3")).toBe("1");
  socket.emit("pin-room", { roomId: "2" });
  expect(sharedStore.get(activeRoomIdAtom), "the same pin, after a reconnection").toBe("1");
  socket.emit("pin-room", { roomId: "3" });
  expect(sharedStore.get(activeRoomIdAtom)).toBe("3");
});
