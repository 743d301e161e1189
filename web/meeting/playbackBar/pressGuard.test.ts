// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createPressGuard, PRESS_SETTLE_MS } from "./pressGuard";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[rule: string, target: EventTarget, event: string, isClicked: boolean, isCancelled: boolean]>([
  ["a release without a click cancels", document.body, "pointerup", false, true],
  ["a click keeps the press", document.body, "pointerup", true, false],
  ["leaving the window cancels", window, "blur", false, true],
  ["the focus that the press takes from another control doesn't", document.body, "blur", false, false],
])("%s", (_rule, target, event, isClicked, isCancelled) => {
  const onCancel = vi.fn();
  const guard = createPressGuard("pointer", window, onCancel);
  target.dispatchEvent(new Event(event));
  vi.advanceTimersByTime(PRESS_SETTLE_MS - 1);
  if (isClicked) guard.commit();
  vi.runAllTimers();
  expect(onCancel).toHaveBeenCalledTimes(isCancelled ? 1 : 0);
  guard.dispose();
});
