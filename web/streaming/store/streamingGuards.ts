import { atom, sharedStore } from "../../stores/sharedStore";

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

const userStops = new Set<object>();
export const isUserStopInProgress = (): boolean => userStops.size > 0;
/** Returns the function that ends it. */
export function beginUserStop(): () => void {
  const stop = {};
  userStops.add(stop);
  const end = () => void userStops.delete(stop);
  setTimeout(end, OWN_STOP_GRACE_MS);
  return end;
}

/** Those under way. */
const resetsAtom = atom<readonly object[]>([]);
export const isStreamingResetInProgressAtom = atom((get) => get(resetsAtom).length > 0);
/** @public */
export const isStreamingResetInProgress = (): boolean => sharedStore.get(isStreamingResetInProgressAtom);
/** Returns the function that ends it. */
export function beginStreamingReset(): () => void {
  const reset = {};
  sharedStore.set(resetsAtom, (all) => [...all, reset]);
  return () => sharedStore.set(resetsAtom, (all) => all.filter((one) => one !== reset));
}

/** On the clock of `performance.now()`. It only decides whether a refusal is logged as the page's own doing. */
let selfReleaseDeadline = 0;

/** The service reports an end that this page may have caused itself. It can refuse the seat for that a moment later. */
export function markSelfSeatRelease(): void {
  selfReleaseDeadline = performance.now() + OWN_STOP_GRACE_MS;
}

/** Whether a refusal can come from that. It counts for one. */
export function consumeSelfSeatReleaseGrace(): boolean {
  const isOpen = performance.now() < selfReleaseDeadline;
  selfReleaseDeadline = 0;
  return isOpen;
}

/** Wall-clock milliseconds; infinite while the engine's source is being set up again. */
let hdrReinitDeadline = 0;

export function setHdrReinitDeadline(deadline: number): void {
  hdrReinitDeadline = deadline;
}

export const isHdrReinitInProgress = (): boolean => Date.now() < hdrReinitDeadline;
