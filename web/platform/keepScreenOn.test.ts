// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { keepScreenOn, keepScreenOnFor } from "./keepScreenOn";

const settled = () => new Promise((resolve) => setTimeout(resolve));

it("holds one lock for all, again after the page was hidden, and again after a refusal", async () => {
  let isRefused = false;
  const locks: { released: boolean; release(): Promise<void> }[] = [];
  const request = async () => {
    if (isRefused) throw new DOMException("a touch is needed", "NotAllowedError");
    const lock = {
      released: false,
      async release() {
        lock.released = true;
      },
    };
    locks.push(lock);
    return lock;
  };
  vi.stubGlobal("navigator", { wakeLock: { request } });
  const held = async () => {
    await settled();
    return locks.filter(({ released }) => !released).length;
  };
  const [endFirst, endSecond] = [keepScreenOn(), keepScreenOn()];
  endFirst();
  expect(await held()).toBe(1);

  await locks[0]?.release();
  document.dispatchEvent(new Event("visibilitychange"));
  expect(await held(), "visible again").toBe(1);

  isRefused = true;
  await locks[1]?.release();
  document.dispatchEvent(new Event("visibilitychange"));
  expect(await held()).toBe(0);
  isRefused = false;
  window.dispatchEvent(new Event("touchend"));
  expect(await held(), "after a touch").toBe(1);

  endSecond();
  expect(await held()).toBe(0);
  keepScreenOn()();
  expect(await held(), "released before it was given").toBe(0);
});

it("lets the screen go after a time without a press, and holds it again with the next one", async () => {
  vi.useFakeTimers();
  let isHeld = false;
  const request = async () => {
    isHeld = true;
    return {
      async release() {
        isHeld = false;
      },
    };
  };
  vi.stubGlobal("navigator", { wakeLock: { request } });
  const heldAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return isHeld;
  };
  const press = () => window.dispatchEvent(new Event("keydown"));
  const { end } = keepScreenOnFor(1000);
  expect(await heldAfter(900)).toBe(true);
  press();
  expect(await heldAfter(900)).toBe(true);
  expect(await heldAfter(100)).toBe(false);
  press();
  expect(await heldAfter(0)).toBe(true);
  end();
  press();
  expect(await heldAfter(0)).toBe(false);
  vi.useRealTimers();
});
