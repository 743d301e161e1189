import type { MouseEvent } from "react";

/**
 * For a control that goes away with its click, or its whole row: the second click of a double-click would hit what takes
 * its place.
 */
export const onFirstClick = (handle: (event: MouseEvent) => void) => (event: MouseEvent) => {
  if (event.detail < 2) handle(event);
};
