import { getOperatingSystem } from "../../platform/platform";
import { isEntireScreenSharedAtom } from "../../publishing/whip/screenshareState";
import { isPresentationUnderWayAtom, shownSourceAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";

/** The console lies on a screen that viewers see, or will see after Start. */
export const isConsoleSeenAtom = atom(
  (get) => get(isEntireScreenSharedAtom) || get(shownSourceAtom)?.type === "screen",
);

/** A Mac captures also the windows that ask not to be. */
export const isListSeenAtom = atom(
  (get) => getOperatingSystem() === "macOS" && get(isPresentationUnderWayAtom) && get(isConsoleSeenAtom),
);
