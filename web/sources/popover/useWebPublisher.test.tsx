// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { useWebPublisher } from "./useWebPublisher";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.mock("../../playback/sync/serverClock", () => ({ serverNow: Date.now, useServerTimeSync() {} }));
vi.mock("../../publishing/realTime/webPublisherController", async () => {
  const { atom } = await import("../../stores/sharedStore");
  const lifecycle = { status: "publishing", roomId: "7", kind: "file", fileName: "a.mp4" };
  return {
    webPublisherAtom: atom({ lifecycle }),
    webPublisherController: {
      setHost() {},
      registerConsumer: () => () => {},
      getFilePlayer: () => player,
      getPtsStamping: () => null,
    },
  };
});

const player = Object.assign(new LoggedEventEmitter("player"), {
  file: { name: "a.mp4" },
  describeSource: () => ({ engine: "canvas" }),
  getCurrentTime: () => 3,
  getDuration: () => 60,
  isPaused: () => true,
  isLooping: () => false,
});

function Publisher() {
  useWebPublisher();
  return null;
}

it("tells the service of the file on each connection, as the message before may never have arrived", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  connectWebSocket("iris");
  const connections: (string | undefined)[] = [];
  testSocket().on("webrtc-playback-state", () => connections.push(testSocket().id));
  testSocket().open("a");
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Publisher />));
  expect(connections).toEqual(["a"]);
  testSocket().open("b");
  expect(connections).toEqual(["a", "b"]);
  act(() => root.unmount());
  vi.useRealTimers();
});
