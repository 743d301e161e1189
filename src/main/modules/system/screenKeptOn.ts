import { powerSaveBlocker } from "electron";

type Kind = Parameters<typeof powerSaveBlocker.start>[0];

function createBlocker(kind: Kind): (isNeeded: boolean) => void {
  let id: number | undefined;
  return (isNeeded) => {
    if (isNeeded === (id !== undefined)) return;
    if (id !== undefined) powerSaveBlocker.stop(id);
    id = isNeeded ? powerSaveBlocker.start(kind) : undefined;
  };
}

/** While something is presented: a captured window has no picture on a screen that sleeps. */
export const setScreenKeptOn = createBlocker("prevent-display-sleep");
/** While files are being uploaded: the screen may go dark, the computer must not sleep. */
export const setUploading = createBlocker("prevent-app-suspension");
