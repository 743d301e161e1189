import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { watchPageUnload } from "./pageUnload";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function page() {
  const target = new EventTarget();
  const log: string[] = [];
  const watch = watchPageUnload(
    { onLeave: () => log.push("leave"), onReturn: () => log.push("return") },
    target as Window,
  );
  return { log, watch, raise: (event: string) => target.dispatchEvent(new Event(event)) };
}

test("a download announces an unload, and nothing is given up for it", () => {
  const { log, watch, raise } = page();
  raise("pageshow");
  raise("beforeunload");
  expect(watch.isUnloading()).toBe(true);
  vi.advanceTimersByTime(1_000);
  expect(watch.isUnloading()).toBe(false);
  expect(log).toEqual([]);
});

test("a page that goes stays gone until the browser brings it back", () => {
  const { log, watch, raise } = page();
  raise("beforeunload");
  raise("pagehide");
  vi.advanceTimersByTime(60_000);
  expect(watch.isUnloading()).toBe(true);
  raise("pageshow");
  expect(watch.isUnloading()).toBe(false);
  expect(log).toEqual(["leave", "return"]);
});
