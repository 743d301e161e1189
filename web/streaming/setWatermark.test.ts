// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import { repeatWatermark, setWatermark } from "./setWatermark";
import { setPublisherRoomId } from "./store/presentationSetters";

vi.mock("socket.io-client", () => import("../realtime/testSocket"));

afterEach(() => void vi.useRealTimers());

it("repeats a text that may have been lost with the connection, but not over another device's film", () => {
  vi.useFakeTimers();
  let isPresentedHere = true;
  repeatWatermark(() => isPresentedHere);
  connectWebSocket("iris");
  const told: unknown[] = [];
  testSocket().on("update-watermark", ({ roomId, text }) => told.push([testSocket().id, roomId, text]));
  testSocket().open("a");
  setPublisherRoomId("7");
  setWatermark("For Ann");

  const reconnect = (id: string) => {
    testSocket().open(id);
    vi.advanceTimersByTime(60_000);
  };
  reconnect("b");
  isPresentedHere = false;
  reconnect("c");
  expect(told).toEqual([
    ["a", "7", "For Ann"],
    ["b", "7", "For Ann"],
  ]);
});
