import { type RefObject, useLayoutEffect, useState } from "react";

const WATCHED_ATTRIBUTES = ["style", "class", "hidden", "data-wm", "data-wm-text"];

const isHidden = (element: Element | null) => {
  if (!(element instanceof HTMLElement)) return true;
  const { display, visibility, opacity } = element.style;
  return display === "none" || visibility === "hidden" || opacity === "0";
};

const isIntact = (mark: HTMLElement | null) =>
  mark !== null && ![mark, mark.firstElementChild, mark.querySelector("[data-wm-text]")].some(isHidden);

/**
 * Detects when the visible watermark is removed or hidden in the DOM. The returned counter grows each time;
 * as the overlay's `key` it has the overlay made afresh.
 */
export function useWatermarkTamperGuard(
  containerRef: RefObject<HTMLElement | null>,
  text: string | null | undefined,
): number {
  const [timesTampered, setTimesTampered] = useState(0);
  const isNeeded = Boolean(text?.trim());

  // A passive effect would end too late: it would take an overlay that React removes for a stolen one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new overlay is to be found anew
  useLayoutEffect(() => {
    const container = containerRef.current;
    if (!isNeeded || !container) return;
    const find = () => container.querySelector<HTMLElement>("[data-wm]");
    let mark = find();
    let parent = mark?.parentNode;
    const observer = new MutationObserver(() => {
      const found = find();
      if (isIntact(found)) {
        mark = found;
        parent = found?.parentNode;
        return;
      }
      // React removes the old overlay from where it put it, and fails when it is not there any more.
      if (mark && parent && mark.parentNode !== parent) parent.appendChild(mark);
      observer.disconnect();
      setTimesTampered((times) => times + 1);
    });
    observer.observe(container, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: WATCHED_ATTRIBUTES,
    });
    return () => observer.disconnect();
  }, [containerRef, isNeeded, timesTampered]);

  return timesTampered;
}
