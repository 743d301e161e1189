// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import { setWatermark } from "./setWatermark";
import { setPublisherRoomId } from "./store/presentationSetters";

vi.mock("socket.io-client", () => import("../realtime/testSocket"));

afterEach(() => void vi.useRealTimers());

it("repeats what may have been lost with the connection, but not over another device's film", () => {
  vi.useFakeTimers();
  connectWebSocket("iris");
  const told: unknown[] = [];
  testSocket().on("update-watermark", ({ roomId, text }) => told.push([testSocket().id, roomId, text]));
  const reconnect = (id: string) => {
    testSocket().open(id);
    vi.advanceTimersByTime(60_000);
  };
  testSocket().open("a");
  setPublisherRoomId("7");
  setWatermark("For Ann");
  reconnect("b");
  setWatermark("");
  reconnect("c");
  setWatermark("For Ann");
  setPublisherRoomId(null);
  // The room that the other device got is shown here too.
  setPublisherRoomId("7");
  reconnect("d");
  expect(told).toEqual([
    ["a", "7", "For Ann"],
    ["b", "7", "For Ann"],
    ["b", "7", ""],
    ["c", "7", ""],
    ["c", "7", "For Ann"],
  ]);
});
