/** The click follows the end of its press within this time. */
export const PRESS_SETTLE_MS = 150;

/**
 * Calls `onCancel` when a press ends without its click, such as a pointer that was dragged off the button.
 * Returns the function that ends the guard, for the click to call.
 */
export function createPressGuard(
  kind: "pointer" | "key",
  target: EventTarget,
  onCancel: () => void,
): () => void {
  const listening = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onPressEnd = (event: Event) => {
    // The press itself moves the focus: only the window's own blur ends it.
    if (event.type === "blur" && event.target !== event.currentTarget) return;
    listening.abort();
    timer = setTimeout(onCancel, PRESS_SETTLE_MS);
  };
  for (const type of kind === "pointer" ? ["pointerup", "pointercancel", "blur"] : ["keyup", "blur"]) {
    target.addEventListener(type, onPressEnd, { capture: true, signal: listening.signal });
  }
  return () => {
    listening.abort();
    clearTimeout(timer);
  };
}
