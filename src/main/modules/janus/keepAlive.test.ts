import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { KeepAlive } from "./keepAlive";

const INTERVAL_MS = 3_000;

let keepAlive: KeepAlive;
let isDead: boolean;
let sent: number;
let leave: () => void | Promise<void>;

beforeEach(() => {
  vi.useFakeTimers();
  isDead = false;
  sent = 0;
  leave = () => {};
  keepAlive = new KeepAlive({
    intervalMs: INTERVAL_MS,
    async send() {
      sent += 1;
      await leave();
    },
    onDead: () => {
      isDead = true;
    },
  });
});
afterEach(() => {
  keepAlive.stop();
  vi.useRealTimers();
});

const pass = (intervals: number) => vi.advanceTimersByTimeAsync(intervals * INTERVAL_MS);

test("two messages in a row without a sign of life, and the connection is dead", async () => {
  await pass(2);
  keepAlive.heard();
  await pass(2);
  expect(isDead).toBe(false);
  await pass(1);
  expect([isDead, sent]).toEqual([true, 4]);
});

test("neither a sleep nor a message that waits for its token ends a healthy connection", async () => {
  await pass(1);
  // Timers stand still while the computer sleeps, and the first one runs before anything has arrived.
  vi.setSystemTime(Date.now() + 3_600_000);
  let giveToken = () => {};
  leave = () => new Promise((resolve) => (giveToken = resolve));
  await pass(5);
  expect([isDead, sent]).toEqual([false, 2]);
  giveToken();
  await pass(0.5);
  keepAlive.heard();
  await pass(1);
  expect(isDead).toBe(false);
});
