// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import { sendPublisherHeartbeats } from "./publisherHeartbeat";
import { connectWebSocket } from "./socket";

const { socket, handlers } = vi.hoisted(() => {
  const handlers: Record<string, (value?: unknown) => void> = {};
  const socket = {
    connected: false,
    id: "",
    on: (name: string, handler: () => void) => Object.assign(handlers, { [name]: handler }),
    emit: vi.fn(),
    connect() {},
  };
  return { socket, handlers };
});
vi.mock("socket.io-client", () => ({ io: () => socket }));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("who comes back from an outage is heard at once: the service waits for three beats only", () => {
  vi.useFakeTimers();
  const setConnected = (isConnected: boolean) => {
    Object.assign(socket, { connected: isConnected, id: `${socket.id}+` });
    handlers[isConnected ? "connect" : "disconnect"]?.();
  };
  const beats = () => socket.emit.mock.calls.filter(([name]) => name === "publisher-heartbeat").length;
  connectWebSocket("user_iris");
  setConnected(true);
  const release = sendPublisherHeartbeats(() => {});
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

test("a lock keeps the browser from freezing the page, for as long as it presents", async () => {
  const held = new Set<string>();
  const request = async (name: string, run: () => Promise<void>) => {
    held.add(name);
    await run();
    held.delete(name);
  };
  vi.stubGlobal("navigator", { locks: { request } });
  const release = sendPublisherHeartbeats(() => {});
  expect(held.size).toBe(1);
  release();
  await vi.waitFor(() => expect(held.size).toBe(0));
});
