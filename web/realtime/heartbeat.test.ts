import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BackgroundHeartbeat } from "./heartbeat";

class FakeWorker {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  onerror: ((event: unknown) => void) | null = null;
  readonly sent: { type: string }[] = [];
  isTerminated = false;
  postMessage(message: { type: string }) {
    this.sent.push(message);
  }
  terminate() {
    this.isTerminated = true;
  }
  tick() {
    this.onmessage?.({ data: { type: "TICK" } });
  }
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("one worker serves all listeners and ends with the last", () => {
  const worker = new FakeWorker();
  const heartbeat = new BackgroundHeartbeat({ createWorker: () => worker as unknown as Worker });
  const [first, second] = [vi.fn(), vi.fn()];
  const endFirst = heartbeat.subscribe(first);
  heartbeat.subscribe(second);
  heartbeat.unsubscribe(() => {});
  worker.tick();
  endFirst();
  worker.tick();
  expect([first, second].map((listener) => listener.mock.calls.length)).toEqual([1, 2]);
  expect(worker.isTerminated).toBe(false);
  heartbeat.unsubscribe(second);
  expect(worker.sent).toEqual([{ type: "START", intervalMs: 10_000 }, { type: "STOP" }]);
  expect(worker.isTerminated).toBe(true);
});

test("a worker that fails is replaced by a page timer, and a listener that throws stops nobody", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const worker = new FakeWorker();
  const heartbeat = new BackgroundHeartbeat({ createWorker: () => worker as unknown as Worker });
  const listener = vi.fn();
  heartbeat.subscribe(() => {
    throw new Error("mine");
  });
  const end = heartbeat.subscribe(listener);
  worker.onerror?.("broken");
  expect(worker.isTerminated).toBe(true);
  vi.advanceTimersByTime(20_000);
  expect(listener).toHaveBeenCalledTimes(3);
  end();
  vi.advanceTimersByTime(20_000);
  expect(listener).toHaveBeenCalledTimes(3);
});

test("leaving during the very first tick leaves no timer behind", () => {
  const heartbeat = new BackgroundHeartbeat({ createWorker: () => null });
  const once = vi.fn(() => heartbeat.unsubscribe(once));
  heartbeat.subscribe(once);
  expect(vi.getTimerCount()).toBe(0);
});
