// @vitest-environment jsdom
import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { heldRoomAtom } from "../stores/activityState";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { connectedMeetingId, connectWebSocket, disconnectWebSocket, getSocket, useWebSocket } from "./socket";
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

interface PartProps {
  enabled?: boolean;
  meetingId?: string;
}

function Part({ enabled, meetingId }: PartProps) {
  return String(useWebSocket(enabled, meetingId ? { meetingId } : undefined).isConnected);
}

it("gives all parts of a page one connection, which only another meeting replaces", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = document.createElement("div");
  const root = createRoot(page);
  const show = (...parts: PartProps[]) => {
    act(() => root.render(parts.map((part, index) => createElement(Part, { key: index, ...part }))));
    return getSocket();
  };
  expect(show({}), "nobody is signed in").toBeNull();
  act(() => sharedStore.set(userCell, { id: "iris", email: "" }));
  const first = getSocket();
  act(() => testSocket().open("a"));
  expect(page.textContent).toBe("true");
  expect(show({}, { enabled: false, meetingId: "m1" })).toBe(first);
  expect(show({}, { meetingId: "m1" })).not.toBe(first);
  expect(connectedMeetingId()).toBe("m1");
  const second = getSocket();
  expect(show({}, { meetingId: "m1" }, {})).toBe(second);
  act(() => root.unmount());
  expect(getSocket(), "the next page goes on with it").toBe(second);
  sharedStore.set(userCell, null);
  disconnectWebSocket();
  vi.unstubAllGlobals();
});
