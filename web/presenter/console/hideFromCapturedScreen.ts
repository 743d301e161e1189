import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { followAtom } from "../../stores/sharedStore";
import { isConsoleSeenAtom } from "../sourceList/consoleSeen";

/**
 * Viewers of a whole screen would read the console's list, with other clients' files. Only then, as screenshots for
 * support would lack the window, too. Returns the function that ends it.
 */
export const hideFromCapturedScreen = () =>
  // An older desktop app doesn't take it.
  followAtom(isConsoleSeenAtom, (isCaptured) => getDesktopBridge()?.setContentProtection?.(isCaptured));
