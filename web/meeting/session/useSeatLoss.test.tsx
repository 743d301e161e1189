// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import { type HeldRoom, heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { useSeatLoss } from "./useSeatLoss";

const socket = new EventEmitter();
vi.mock("../../realtime/socket", async (original) => ({
  ...(await original<typeof import("../../realtime/socket")>()),
  useWebSocket: () => ({ socket, isConnected: true }),
}));

function Room() {
  useSeatLoss();
  return null;
}

it.each<[kind: string, held: HeldRoom]>([
  [
    "file",
    {
      roomId: "5",
      pipeline: "buffered",
      source: { type: "dam", damFile: { assetId: "a", name: "a", damType: "local" } },
    },
  ],
  ["scene", { roomId: "5", pipeline: "scene" }],
])("a %s whose seat lapsed during an outage is no longer presented", async (_kind, held) => {
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  sharedStore.set(heldRoomAtom, held);
  const root = createRoot(document.createElement("div"));
  root.render(<Room />);
  await vi.waitFor(() => expect(socket.listenerCount("publisher-ready-failed")).toBe(1));
  socket.emit("publisher-ready-failed", { reason: "seat_lost", roomId: "5" });
  await vi.waitFor(() => expect(sharedStore.get(heldRoomAtom)).toBeNull());
  root.unmount();
});
