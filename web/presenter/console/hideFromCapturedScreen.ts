import { getDesktopBridge } from "../../platform/getDesktopBridge";
import {
  displaySurfaceLabel,
  ENTIRE_SCREEN_LABEL,
  ownShareAtom,
} from "../../publishing/whip/screenshareState";
import { shownSourceAtom } from "../../stores/presentation";
import { atom, followAtom } from "../../stores/sharedStore";

const isScreenCapturedAtom = atom((get) => {
  const { first, latest } = get(ownShareAtom);
  // What was picked last may still wait for its seat, while viewers see the screen.
  const captured = [first, latest].map((own) => displaySurfaceLabel(own?.source.capture));
  return captured.includes(ENTIRE_SCREEN_LABEL) || get(shownSourceAtom)?.type === "screen";
});

/**
 * Viewers of a whole screen would read the console's list, with other clients' files. Only then, as screenshots for
 * support would lack the window, too. Returns the function that ends it.
 */
export const hideFromCapturedScreen = () =>
  // An older desktop app doesn't take it.
  followAtom(isScreenCapturedAtom, (isCaptured) => getDesktopBridge()?.setContentProtection?.(isCaptured));
