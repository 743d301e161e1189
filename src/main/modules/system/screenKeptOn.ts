import { powerSaveBlocker } from "electron";

let blocker: number | undefined;

/** While something is presented: a captured window has no picture on a screen that sleeps. */
export function setScreenKeptOn(isKept: boolean): void {
  if (isKept === (blocker !== undefined)) return;
  if (blocker !== undefined) powerSaveBlocker.stop(blocker);
  blocker = isKept ? powerSaveBlocker.start("prevent-display-sleep") : undefined;
}
