// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import { sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import { dropWatermarkOfSource, setWatermark } from "./setWatermark";
import { setPublisherRoomId } from "./store/presentationSetters";
import { watermarkTextAtom } from "./store/streamingState";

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

it("says that the text went with its source until there is a new one", () => {
  const open = new Set<string | undefined>();
  vi.spyOn(toast, "info").mockImplementation((_title, ...rest) => {
    const options = rest.at(-1);
    if (typeof options === "object" && options.autoClose === false) open.add(options.group);
  });
  vi.spyOn(toast, "dismiss").mockImplementation((group) => void open.delete(group));
  setPublisherRoomId(null);
  sharedStore.set(watermarkTextAtom, "For Ann");
  dropWatermarkOfSource();
  setWatermark("");
  expect(open.size).toBe(1);
  setWatermark("For Ben");
  expect(open.size).toBe(0);
});
