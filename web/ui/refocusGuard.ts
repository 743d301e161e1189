import { getOperatingSystem } from "../platform/platform";

/**
 * Windows hands the click that brings a window back on to the page, where it would close an open dialog.
 * The first press outside after the window lost the focus is therefore spared.
 */
function createRefocusGuard(onWindows: boolean, page: EventTarget) {
  let lostFocus = false;
  let sparing = false;

  if (onWindows) {
    page.addEventListener("blur", () => {
      lostFocus = true;
    });
    for (const type of ["pointerdown", "keydown"]) {
      page.addEventListener(
        type,
        () => {
          sparing = false;
        },
        { capture: true },
      );
    }
  }

  function consume(): boolean {
    if (!lostFocus) return false;
    lostFocus = false;
    return true;
  }

  /** One press arrives twice: as a press, and as the focus it moves. */
  function spares(): boolean {
    if (consume()) sparing = true;
    return sparing;
  }

  return { consume, spares };
}

const guard = createRefocusGuard(
  typeof window !== "undefined" && getOperatingSystem() === "Windows",
  typeof window === "undefined" ? new EventTarget() : window,
);

/** True once for the click that brought the window back. @public */
export const consumeRefocusOutsideClick = guard.consume;

interface OutsideInteraction {
  target: EventTarget | null;
  preventDefault(): void;
}

/** Keeps a dialog or popover open when the interaction outside was not meant to close it. */
export function guardOutsideInteraction<Event extends OutsideInteraction>(
  onInteractOutside?: (event: Event) => void,
): (event: Event) => void {
  return (event) => {
    // Notices lie above everything and are answered without closing what is open.
    const onNotice = event.target instanceof Element && event.target.closest(".toast-host") !== null;
    if (onNotice || guard.spares()) event.preventDefault();
    else onInteractOutside?.(event);
  };
}
