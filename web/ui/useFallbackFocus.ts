import { useEffect, useRef } from "react";

/**
 * The element that gets the focus when that has gone with the button that changed the view. It needs a
 * `tabIndex` of -1. The next Tab then leads into it, and not to the start of the page.
 */
export function useFallbackFocus<Target extends HTMLElement>(view: unknown) {
  const target = useRef<Target>(null);
  const shown = useRef(view);
  useEffect(() => {
    if (shown.current === view) return;
    shown.current = view;
    if (document.activeElement === document.body) target.current?.focus({ preventScroll: true });
  }, [view]);
  return target;
}
