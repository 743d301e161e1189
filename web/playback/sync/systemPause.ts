import { combineEnds } from "../../lib/combineEnds";
import { listen } from "../../lib/listen";
import { sharedStore } from "../../stores/sharedStore";
import { isSoundRefusedAtom, mutedAtom, muteUntilGesture, playMedia } from "../../stores/viewerSound";
import { isAdvancing, ReadyState } from "./bufferedRanges";

/**
 * Phones pause a video soon after its page is hidden or their full-screen player closed, and browsers one whose
 * picture-in-picture is closed. Its sound comes back with it.
 */
const LEAVING_PAUSES_WITHIN_MS = 3000;

/** Some report the pause just before the page is hidden. */
const PAUSES_BEFORE_LEAVING_MS = 1000;

let mutedAt = Number.NEGATIVE_INFINITY;

/** The elements that play until the page pauses them. One that is paused all the same was paused by the system. */
const playing = new WeakSet<HTMLMediaElement>();

/**
 * Notices when the system pauses the element: for a phone call, a media key, or headphones that were taken out or have
 * run empty. Returns the function that stops watching.
 */
export function watchSystemPauses(element: HTMLMediaElement): () => void {
  let leftAt = Number.NEGATIVE_INFINITY;
  const forget = () => void playing.delete(element);
  const check = () => {
    const isLeaving = performance.now() - leftAt <= LEAVING_PAUSES_WITHIN_MS;
    if (element.ended) forget();
    else if (isAdvancing(element) && !isLeaving) playing.add(element);
  };
  let wasMutedByLeaving = false;
  const leave = () => {
    leftAt = performance.now();
    forget();
    wasMutedByLeaving ||= leftAt - mutedAt < PAUSES_BEFORE_LEAVING_MS;
  };
  const comeBack = () => {
    if (!wasMutedByLeaving || document.hidden) return;
    wasMutedByLeaving = false;
    sharedStore.set(isSoundRefusedAtom, false);
    element.muted = sharedStore.get(mutedAtom);
  };
  const leavePlayer = () => {
    leave();
    comeBack();
  };
  return combineEnds(
    listen(element, {
      playing: check,
      timeupdate: check,
      pause: check,
      emptied: forget,
      webkitendfullscreen: leavePlayer,
      leavepictureinpicture: leavePlayer,
    }),
    listen(document, { visibilitychange: () => (document.hidden ? leave() : comeBack()) }),
  );
}

/** A new source pauses the element, too, and has no data yet. */
export const isPausedBySystem = (element: HTMLMediaElement): boolean =>
  element.paused && element.readyState > ReadyState.NOTHING && playing.has(element);

/** Pauses an element that the page also plays: any other pause is taken for the system's. */
export function pauseMedia(element: HTMLMediaElement): void {
  playing.delete(element);
  element.pause();
}

/**
 * Plays the element, after a pause by the system without its sound: whoever takes out headphones doesn't want the
 * loudspeaker. The next gesture brings the sound back.
 */
export function resumeMedia(element: HTMLMediaElement): Promise<void> {
  if (isPausedBySystem(element) && !sharedStore.get(mutedAtom)) {
    mutedAt = performance.now();
    muteUntilGesture(element);
  }
  return playMedia(element);
}
