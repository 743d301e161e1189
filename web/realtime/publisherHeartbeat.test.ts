// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import { holdPublisherHeartbeat } from "./publisherHeartbeat";
import { connectWebSocket } from "./socket";

const { socket, handlers } = vi.hoisted(() => {
  const handlers: Record<string, (value?: unknown) => void> = {};
  const socket = {
    connected: false,
    on: (name: string, handler: () => void) => Object.assign(handlers, { [name]: handler }),
    emit: vi.fn(),
    connect() {},
  };
  return { socket, handlers };
});
vi.mock("socket.io-client", () => ({ io: () => socket }));

afterEach(() => void vi.useRealTimers());

test("who comes back from an outage is heard at once: the service waits for three beats only", () => {
  vi.useFakeTimers();
  const setConnected = (isConnected: boolean) => {
    socket.connected = isConnected;
    handlers[isConnected ? "connect" : "disconnect"]?.();
  };
  const beats = () => socket.emit.mock.calls.filter(([name]) => name === "publisher-heartbeat").length;
  connectWebSocket("user_iris");
  setConnected(true);
  const release = holdPublisherHeartbeat();
  expect(beats()).toBe(1);
  setConnected(false);
  vi.advanceTimersByTime(15_000);
  expect(beats()).toBe(1);
  setConnected(true);
  expect(beats()).toBe(2);
  release();
  setConnected(false);
  setConnected(true);
  expect(beats()).toBe(2);
});
