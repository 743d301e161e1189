/** The click follows the end of its press within this time. */
export const PRESS_SETTLE_MS = 150;

export interface PressGuard {
  /** For the click. */
  commit(): void;
  /** For what replaces the press, or ends the page's interest in it. */
  dispose(): void;
}

/** Calls `onCancel` when a press ends without its click, such as a pointer that was dragged off the button. */
export function createPressGuard(
  kind: "pointer" | "key",
  target: EventTarget,
  onCancel: () => void,
  settleMs = PRESS_SETTLE_MS,
): PressGuard {
  const listening = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onPressEnd = (event: Event) => {
    // The press itself moves the focus: only the window's own blur ends it.
    if (event.type === "blur" && event.target !== event.currentTarget) return;
    listening.abort();
    timer = setTimeout(onCancel, settleMs);
  };
  for (const type of kind === "pointer" ? ["pointerup", "pointercancel", "blur"] : ["keyup", "blur"]) {
    target.addEventListener(type, onPressEnd, { capture: true, signal: listening.signal });
  }
  const end = () => {
    listening.abort();
    clearTimeout(timer);
  };
  return { commit: end, dispose: end };
}
