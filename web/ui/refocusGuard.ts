import { getOperatingSystem } from "../platform/platform";

/**
 * Windows hands the click that brings a window back on to the page, where it would close an open dialog.
 * The first press after the window lost the focus is therefore spared, and no later one.
 */
export function createRefocusGuard(onWindows: boolean, page: EventTarget): () => boolean {
  let pressesSinceBlur = Number.POSITIVE_INFINITY;

  if (onWindows) {
    page.addEventListener("blur", () => {
      pressesSinceBlur = 0;
    });
    for (const type of ["pointerdown", "keydown"]) {
      page.addEventListener(
        type,
        () => {
          pressesSinceBlur += 1;
        },
        { capture: true },
      );
    }
  }

  // A dialog hears of one press twice: of the press, and of the focus it moves.
  return () => pressesSinceBlur <= 1;
}

/** Whether the current press only brought the window back. */
export const consumeRefocusOutsideClick = createRefocusGuard(
  typeof window !== "undefined" && getOperatingSystem() === "Windows",
  typeof window === "undefined" ? new EventTarget() : window,
);

interface OutsideInteraction {
  target: EventTarget | null;
  preventDefault(): void;
}

/** What is used beside a panel: notices, and controls marked with `data-keeps-panel`. */
const USED_BESIDE_PANELS = ".toast-host, [data-keeps-panel]";

/** Keeps a dialog or popover open when the interaction outside was not meant to close it. */
export function guardOutsideInteraction<Event extends OutsideInteraction>(
  onInteractOutside?: (event: Event) => void,
): (event: Event) => void {
  return (event) => {
    const isBeside = event.target instanceof Element && event.target.closest(USED_BESIDE_PANELS) !== null;
    if (isBeside || consumeRefocusOutsideClick()) event.preventDefault();
    else onInteractOutside?.(event);
  };
}

/**
 * What fades out gives the focus back only once it has gone. Something else may have been opened by then, and would close
 * or lose its place in the text.
 */
export function keepNewFocus(event: Event): void {
  if (document.activeElement && document.activeElement !== document.body) event.preventDefault();
}
