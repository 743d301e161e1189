// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { heldRoomAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { connectWebSocket, disconnectWebSocket } from "./socket";
import { testSocket } from "./testSocket";

vi.mock("socket.io-client", () => import("./testSocket"));

it("tells viewers of the desktop app's sources only while its engine presents", () => {
  let relay = (_message: { event: string; data: object }): void => {};
  const onWebSocketSend = (listener: typeof relay) => {
    relay = listener;
  };
  vi.stubGlobal("desktopAPI", { onWebSocketSend });
  connectWebSocket("iris");
  testSocket().open("a");
  const told: string[] = [];
  testSocket().on("switch-source", ({ sourceType }) => told.push(sourceType));
  for (const pipeline of ["buffered", "engine"] as const) {
    sharedStore.set(heldRoomAtom, { roomId: "7", pipeline });
    relay({ event: "switch-source", data: { sourceType: pipeline } });
  }
  expect(told).toEqual(["engine"]);
  sharedStore.set(heldRoomAtom, null);
  disconnectWebSocket();
  vi.unstubAllGlobals();
});
