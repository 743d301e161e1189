import type { KeyboardEvent } from "react";

/** From the last control of a dialog or popover, Tab leads back to its first, without scrolling there. */
export function revealTabStop({ key, target }: KeyboardEvent): void {
  if (key === "Tab") (target as Element).scrollIntoView({ block: "nearest" });
}
