import { isPresentationUnderWayAtom, isPresentingAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { type Atom, atom, sharedStore } from "../../stores/sharedStore";
import { isStoppedByHandAtom } from "./streamingState";

/** Presenters pick a window some minutes before they start, and go on with it after Stop or an outage. */
const AFTER_PRESENTER_MS = 600_000;

/** Up to when the service knew that this page presented. A computer can sleep for hours before the page learns of the end. */
export const lastPresentedAtAtom = atom(Infinity);
/** Whether the latest presentation ended so long ago that its viewers no longer wait for a restart. */
export const isRestartOverdue = (): boolean =>
  Date.now() - sharedStore.get(lastPresentedAtAtom) >= AFTER_PRESENTER_MS;

/** True for that long after each change of one of the atoms. */
function hasChangedLately(...acts: Atom<unknown>[]): Atom<boolean> {
  const isRecentAtom = atom(false);
  let end: ReturnType<typeof setTimeout> | undefined;
  for (const act of acts) {
    sharedStore.sub(act, () => {
      clearTimeout(end);
      sharedStore.set(isRecentAtom, true);
      end = setTimeout(() => sharedStore.set(isRecentAtom, false), AFTER_PRESENTER_MS);
    });
  }
  return isRecentAtom;
}

/** A new page wouldn't know what they have picked. */
export const isPresenterAtWorkAtom = hasChangedLately(isPresentationUnderWayAtom, selectedSourceAtom);

const hasJustPresentedAtom = hasChangedLately(isPresentingAtom);

/** The presentation has ended without a press of Stop, and its viewers wait until it is started again. */
export const isRestartAwaitedAtom = atom(
  (get) => get(hasJustPresentedAtom) && !get(isPresentingAtom) && get(isStoppedByHandAtom) === false,
);
