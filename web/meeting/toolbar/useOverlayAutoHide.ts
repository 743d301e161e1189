import { useCallback, useEffect, useRef, useState } from "react";
import { CLICK_AFTER_TOUCH_MS } from "../../ui/useTapHandlers";
import type { ControlsPhase } from "./pressTargets";

const POINTER_SIGNS = ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const;
/** Buttons, and the parts of a slider. */
const CONTROL = "button, [data-orientation]";
/** Takes presses, and its group fades without sliding out from under the mouse. */
const RESTING = "data-resting";

/**
 * Hidden controls take no presses, except for the one on which the mouse has rested since it pressed it: who paused there
 * and wants to go on, or the reverse, must not first have to bring the button back.
 */
function createRestingPress() {
  let control: HTMLElement | null = null;
  let isKept = false;
  return {
    follow(type: string, target: EventTarget | null) {
      const pointed = target instanceof Element ? target.closest<HTMLElement>(CONTROL) : null;
      if (control === pointed) return;
      if (isKept) control?.removeAttribute(RESTING);
      isKept = false;
      control = type === "pointerdown" ? pointed : null;
    },
    keep() {
      isKept = true;
      control?.setAttribute(RESTING, "");
    },
  };
}

/** Decides when the controls over the video are visible, and from when on they take presses. */
export function useOverlayAutoHide(keepVisibleWhile: boolean, hideAfterMs = 3000) {
  const [phase, setPhase] = useState<ControlsPhase>("shown");
  const isKept = useRef(keepVisibleWhile);

  useEffect(() => {
    isKept.current = keepVisibleWhile;
    if (keepVisibleWhile) setPhase("shown");
  }, [keepVisibleWhile]);

  useEffect(() => {
    const listeners = new AbortController();
    const { signal } = listeners;
    let hiding: ReturnType<typeof setTimeout>;
    let waking: ReturnType<typeof setTimeout>;
    let movesByKeyboard = false;
    /** A dragged slider or a held button must not vanish under the pointer. */
    const held = new Set<number>();
    const restingPress = createRestingPress();

    const hide = () => {
      // Who moves through the controls by keyboard must see where they are.
      const isFocused = movesByKeyboard && document.activeElement !== document.body;
      if (isKept.current || isFocused) return;
      restingPress.keep();
      setPhase("hidden");
    };
    const keepAwhile = () => {
      clearTimeout(hiding);
      if (held.size === 0) hiding = setTimeout(hide, hideAfterMs);
    };
    const show = () => {
      setPhase("shown");
      keepAwhile();
    };
    const endWaking = () => setPhase((now) => (now === "waking" ? "shown" : now));

    const notePointer = ({ type, target, pointerType, pointerId, buttons }: PointerEvent) => {
      movesByKeyboard = false;
      if (pointerType === "mouse") restingPress.follow(type, target);
      if (buttons === 1) held.add(pointerId);
      else held.delete(pointerId);
      const isTouch = pointerType === "touch" || pointerType === "pen";
      if (type === "pointerdown") {
        clearTimeout(waking);
        setPhase((now) => (isTouch && now === "hidden" ? "waking" : "shown"));
      } else if (type === "pointermove") {
        // A stylus that has just woken them hovers on.
        if (buttons === 0) setPhase((now) => (now === "hidden" ? "shown" : now));
      } else if (isTouch) waking = setTimeout(endWaking, CLICK_AFTER_TOUCH_MS);
      keepAwhile();
    };
    const noteKey = ({ key, defaultPrevented }: KeyboardEvent) => {
      movesByKeyboard ||= key === "Tab";
      show();
      // For whoever has no pointer. One that closes a menu or a dialog has its default prevented.
      if (key === "Escape" && !defaultPrevented && !isKept.current) setPhase("hidden");
    };

    keepAwhile();
    // In the capture phase, since the marks on the seek bar keep theirs to themselves.
    for (const sign of POINTER_SIGNS) {
      window.addEventListener(sign, notePointer, { signal, capture: true, passive: true });
    }
    window.addEventListener("click", endWaking, { signal, capture: true });
    // No click follows a touch that has already pressed something, such as the loudspeaker that was still visible.
    window.addEventListener("touchend", ({ defaultPrevented }) => defaultPrevented && endWaking(), {
      signal,
    });
    // A finger that scrolls sends no more pointer events.
    window.addEventListener("touchmove", keepAwhile, { signal, passive: true });
    window.addEventListener("orientationchange", show, { signal });
    // Not in the capture phase: the keys of a text field on the picture are its own.
    window.addEventListener("keydown", noteKey, { signal });
    return () => {
      listeners.abort();
      clearTimeout(hiding);
      clearTimeout(waking);
    };
  }, [hideAfterMs]);

  /** Leaves the timer alone: the controls go with the next interaction's. */
  const forceShowOverlay = useCallback(() => setPhase("shown"), []);
  return { phase, showOverlay: phase !== "hidden", forceShowOverlay };
}
