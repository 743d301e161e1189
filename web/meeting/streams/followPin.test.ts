import { EventEmitter } from "node:events";
import { expect, it, vi } from "vitest";
import type { ServiceSocket } from "../../realtime/serviceSocket";
import { isPinningAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { followPin } from "./followPin";
import { meetingRoomStreams } from "./meetingRoomStreams";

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
