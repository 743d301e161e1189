import { type MouseEvent, type TouchEvent, useRef } from "react";

/** Meeting clients' web views send the click this late, or never, and some also after a touch whose default was prevented. */
export const CLICK_AFTER_TOUCH_MS = 800;

/** Whoever slides off before lifting has changed their mind. */
function isLiftedOnIt({ changedTouches, currentTarget }: TouchEvent<HTMLElement>): boolean {
  const finger = changedTouches[0];
  const below = finger && document.elementFromPoint(finger.clientX, finger.clientY);
  return currentTarget.contains(below ?? null);
}

/** For a menu's item, which selects on its click: the meeting clients' touch views may swallow that. */
export function clickOnTouchEnd(event: TouchEvent<HTMLElement>): void {
  // While the menu scrolls, its item stays below the finger, and browsers don't let the touch be cancelled.
  if (!event.cancelable) return;
  event.preventDefault();
  if (isLiftedOnIt(event)) event.currentTarget.click();
}

/**
 * Handlers for a button that acts as soon as the finger lifts. Meeting clients' web views delay or drop the click. The
 * action is told when that was, on the page's monotonic clock: a busy page hears of it later.
 */
export function useTapHandlers(action: (pressedAtMs: number) => void) {
  const touchedAt = useRef(Number.NEGATIVE_INFINITY);
  return {
    onTouchEnd(event: TouchEvent<HTMLButtonElement>) {
      if (event.currentTarget.disabled) return;
      event.preventDefault();
      touchedAt.current = performance.now();
      if (isLiftedOnIt(event)) action(event.timeStamp);
    },
    onClick({ timeStamp }: MouseEvent) {
      if (performance.now() - touchedAt.current >= CLICK_AFTER_TOUCH_MS) action(timeStamp);
    },
  };
}
