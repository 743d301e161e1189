// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { noteSeatGivenBack } from "../../streaming/store/streamingGuards";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { toast } from "../../ui/toast";
import { useSocketEvents } from "./useSocketEvents";

const socket = new EventEmitter();
vi.mock("../../realtime/socket", async (original) => ({
  ...(await original<typeof import("../../realtime/socket")>()),
  useWebSocket: () => ({ socket, isConnected: true }),
}));

function Console() {
  useSocketEvents();
  return null;
}

it("a computer that slept while its user went on elsewhere presents nothing any more", async () => {
  const warning = vi.spyOn(toast, "warning").mockImplementation(() => {});
  sharedStore.set(userCell, { id: "me", name: "Me", email: "" });
  streamingStoreActions.setPublisherRoomId("5", {
    type: "dam",
    damFile: { assetId: "film", name: "", damType: "local" },
  });
  const root = createRoot(document.createElement("div"));
  root.render(<Console />);
  await vi.waitFor(() => expect(socket.listenerCount("streams-sync")).toBe(1));
  const takeList = (roomId: string) => {
    const streams = [{ roomId, userId: "me", streamType: "webrtc" }];
    socket.emit("streams-sync", { type: "full", streams });
    return sharedStore.get(publisherRoomIdAtom);
  };
  expect(takeList("9"), "a list from before this start").toBe("5");
  socket.emit("disconnect");
  expect(takeList("5")).toBe("5");
  noteSeatGivenBack("4");
  socket.emit("disconnect");
  expect(takeList("4"), "an outdated list after an outage").toBe("5");
  socket.emit("disconnect");
  expect(takeList("9")).toBeNull();
  expect(warning.mock.calls).toMatchObject([["Stream stopped", expect.stringContaining("another device")]]);
  root.unmount();
});

it("the late end of a presentation leaves the next one in its room alone", async () => {
  const root = createRoot(document.createElement("div"));
  root.render(<Console />);
  await vi.waitFor(() => expect(socket.listenerCount("stream-stopped")).toBe(1));
  noteSeatGivenBack("5");
  streamingStoreActions.setPublisherRoomId("5", {
    type: "dam",
    damFile: { assetId: "film", name: "", damType: "local" },
  });
  const end = (cause?: string) => {
    socket.emit("stream-stopped", { roomId: "5", reason: "seat-released", cause });
    return sharedStore.get(publisherRoomIdAtom);
  };
  expect(end()).toBe("5");
  expect(end("present-revoked")).toBeNull();
  root.unmount();
});
