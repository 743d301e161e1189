import { useCallback, useEffect, useRef, useState } from "react";

/** The keyboard reaches the buttons of hidden controls, and brings them back. */
const ACTIVITY = [
  "mousemove",
  "touchstart",
  "touchmove",
  "orientationchange",
  "pointerdown",
  "pointerup",
  "pointercancel",
  "keydown",
];

/** Whether the controls over the video are shown: for a while after each interaction. */
export function useOverlayAutoHide(keepVisibleWhile: boolean, hideAfterMs = 3000) {
  const [isShown, setShown] = useState(true);
  const isKept = useRef(keepVisibleWhile);

  useEffect(() => {
    isKept.current = keepVisibleWhile;
    if (keepVisibleWhile) setShown(true);
  }, [keepVisibleWhile]);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    let movesByKeyboard = false;
    const show = (event?: Event) => {
      if (event instanceof KeyboardEvent) movesByKeyboard ||= event.key === "Tab";
      else movesByKeyboard = false;
      setShown(true);
      clearTimeout(timer);
      // A dragged slider or a held button must not vanish under the pointer.
      if (event instanceof MouseEvent && event.buttons === 1) return;
      // Who moves through the controls by keyboard must see where they are.
      const isFocused = () => movesByKeyboard && document.activeElement !== document.body;
      timer = setTimeout(() => setShown(isKept.current || isFocused()), hideAfterMs);
    };
    show();
    for (const sign of ACTIVITY) window.addEventListener(sign, show, { passive: true });
    return () => {
      clearTimeout(timer);
      for (const sign of ACTIVITY) window.removeEventListener(sign, show);
    };
  }, [hideAfterMs]);

  /** Leaves the timer alone: the controls go with the next interaction's. */
  const forceShowOverlay = useCallback(() => setShown(true), []);
  return { showOverlay: isShown, forceShowOverlay };
}
