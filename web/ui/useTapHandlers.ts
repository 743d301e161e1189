import { type TouchEvent, useRef } from "react";

/** Some web views send a click even after a touch whose default was prevented. */
const CLICK_AFTER_TOUCH_MS = 800;

/** Handlers for a button that acts as soon as the finger lifts. Meeting clients' web views delay or drop the click. */
export function useTapHandlers(action: () => void) {
  const touchedAt = useRef(Number.NEGATIVE_INFINITY);
  return {
    onTouchEnd(event: TouchEvent<HTMLButtonElement>) {
      if (event.currentTarget.disabled) return;
      event.preventDefault();
      touchedAt.current = performance.now();
      const finger = event.changedTouches[0];
      const below = finger && document.elementFromPoint(finger.clientX, finger.clientY);
      // Whoever slides off before lifting has changed their mind.
      if (event.currentTarget.contains(below ?? null)) action();
    },
    onClick() {
      if (performance.now() - touchedAt.current >= CLICK_AFTER_TOUCH_MS) action();
    },
  };
}
