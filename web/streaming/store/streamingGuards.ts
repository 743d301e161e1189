/*
 * What this page is doing to its own presentation at the moment. Status changes and notices that follow
 * from it must not be taken for something that happened to the presenter.
 */

/** A stop is followed by the service's and the gateway's notices about it for about this long. */
const OWN_STOP_GRACE_MS = 15_000;

/** A switch whose end never comes must not hide lost connections for the rest of the page's life. */
const MODE_SWITCH_LIMIT_MS = 20_000;

let modeSwitchInProgress = false;
let modeSwitchLimit: ReturnType<typeof setTimeout> | undefined;

export function setModeSwitchInProgress(isInProgress: boolean): void {
  modeSwitchInProgress = isInProgress;
  clearTimeout(modeSwitchLimit);
  if (isInProgress) modeSwitchLimit = setTimeout(setModeSwitchInProgress, MODE_SWITCH_LIMIT_MS, false);
}

export const isModeSwitchInProgress = (): boolean => modeSwitchInProgress;

function createHolds(expiryMs: number) {
  let held = 0;
  return {
    isHeld: () => held > 0,
    hold(): () => void {
      held += 1;
      let isReleased = false;
      const release = () => {
        if (isReleased) return;
        isReleased = true;
        clearTimeout(expiry);
        held -= 1;
      };
      const expiry = setTimeout(release, expiryMs);
      return release;
    },
  };
}

const userStops = createHolds(OWN_STOP_GRACE_MS);
export const beginUserStop = userStops.hold;
export const isUserStopInProgress = userStops.isHeld;

/** Wall-clock milliseconds; infinite while the engine's source is being set up again. */
let hdrReinitDeadline = 0;

export function setHdrReinitDeadline(deadline: number): void {
  hdrReinitDeadline = deadline;
}

export const isHdrReinitInProgress = (): boolean => Date.now() < hdrReinitDeadline;
