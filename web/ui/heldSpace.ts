import type { MouseEvent } from "react";
import { hostCapabilities } from "../platform/platform";

/*
 * In a meeting client, people hold Space to talk. Releasing it presses the button that has the focus.
 */

/** For buttons that the mouse would leave focused. */
export function releaseFocusInClient({ detail, target }: MouseEvent): void {
  if (detail > 0 && hostCapabilities().isMeetingClient && target instanceof Element)
    target.closest("button")?.blur();
}

/** Whether a dialog that opens now may focus the button that answers it: only for somebody who uses the keyboard. */
export const mayFocusAnswer = (): boolean =>
  !hostCapabilities().isMeetingClient || document.activeElement?.matches(":focus-visible") === true;
