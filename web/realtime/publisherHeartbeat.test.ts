// @vitest-environment jsdom
import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { sendPublisherHeartbeats, usePublisherHeartbeat } from "./publisherHeartbeat";
import { connectWebSocket } from "./socket";
import { testSocket } from "./testSocket";

vi.mock("socket.io-client", () => import("./testSocket"));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("who comes back from an outage is heard at once: the service waits for three beats only", () => {
  vi.useFakeTimers();
  connectWebSocket("user_iris");
  let beats = 0;
  testSocket().on("publisher-heartbeat", () => {
    beats += 1;
  });
  testSocket().open("a");
  const release = sendPublisherHeartbeats("5", () => {});
  expect(beats).toBe(1);
  testSocket().lose();
  vi.advanceTimersByTime(15_000);
  expect(beats).toBe(1);
  testSocket().open("b");
  expect(beats).toBe(2);
  release();
  testSocket().open("c");
  expect(beats).toBe(2);
});

const Console = () => void usePublisherHeartbeat({ isStreaming: true });

test("a page that is live sends beats only while it has the seat", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  connectWebSocket("user_iris");
  let beats = 0;
  testSocket().on("publisher-heartbeat", () => {
    beats += 1;
  });
  testSocket().open("d");
  const root = createRoot(document.createElement("div"));
  act(() => root.render(createElement(Console)));
  vi.advanceTimersByTime(30_000);
  expect(beats).toBe(0);
  const release = sendPublisherHeartbeats("5", () => {});
  expect(beats).toBe(1);
  vi.advanceTimersByTime(10_000);
  expect(beats).toBe(2);
  release();
  vi.advanceTimersByTime(30_000);
  act(() => root.unmount());
  expect(beats).toBe(2);
  expect(vi.getTimerCount(), "the ticker ends with its last holder").toBe(0);
});

test("a lock keeps the browser from freezing the page, for as long as it presents", async () => {
  const held = new Set<string>();
  const request = async (name: string, run: () => Promise<void>) => {
    held.add(name);
    await run();
    held.delete(name);
  };
  vi.stubGlobal("navigator", { locks: { request } });
  const release = sendPublisherHeartbeats("5", () => {});
  expect(held.size).toBe(1);
  release();
  await vi.waitFor(() => expect(held.size).toBe(0));
});
