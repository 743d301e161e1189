// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { connectWebSocket } from "../realtime/socket";
import { announceReady } from "./publisherReady";
import { streamingStoreActions } from "./store/streamingStoreActions";

const { io } = vi.hoisted(() => ({ io: { socket: undefined as unknown } }));
vi.mock("socket.io-client", () => ({ io: () => io.socket }));

test("a start that was lost with its connection is announced again, until the service has told it", () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const service = new EventEmitter();
  const sent: string[] = [];
  const socket = {
    connected: false,
    id: "",
    on: (name: string, listener: () => void) => service.on(name, listener),
    off: (name: string, listener: () => void) => service.off(name, listener),
    emit: (event: string) => sent.push(`${event} by ${socket.id}`),
    connect() {},
  };
  io.socket = socket;
  const reconnect = (id: string) => {
    socket.connected = false;
    service.emit("disconnect", "transport close");
    Object.assign(socket, { connected: true, id });
    service.emit("connect");
  };
  connectWebSocket("iris");
  reconnect("a");
  streamingStoreActions.setPublisherRoomId("5");
  announceReady({});
  reconnect("b");
  expect(sent).toEqual(["publisher-ready by a", "publisher-ready by b"]);
  service.emit("stream-started", { roomId: "5", userId: "iris", userName: "Iris", streamType: "dam" });
  reconnect("c");
  announceReady({});
  streamingStoreActions.setPublisherRoomId(null);
  reconnect("d");
  expect(sent.slice(2), "nothing for a room that is told, or left").toEqual(["publisher-ready by c"]);
});
