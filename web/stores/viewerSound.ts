import { atom, sharedStore, useAtomValue, useSetAtom } from "./sharedStore";

const chosenVolumeAtom = atom(0);
/** The last volume above 0, which "Unmute" brings back. 0 before there was one. */
export const audibleVolumeAtom = atom(0);

/** From 0 to 1. */
export const volumeAtom = atom(
  (get) => get(chosenVolumeAtom),
  (_get, set, volume: number) => {
    set(chosenVolumeAtom, volume);
    if (volume > 0) set(audibleVolumeAtom, volume);
  },
);
const chosenMutedAtom = atom(true);
/** The viewer wants to hear the presentation, but the browser first asks for a gesture. */
export const isSoundRefusedAtom = atom(false);
/** The viewer's own screen is shown: the capture would record its sound again, and everybody would hear an echo. */
export const isEchoMutedAtom = atom(false);

/** Whether the presentation is silent. Writing it is the viewer's own choice, which no gesture changes. */
export const mutedAtom = atom(
  (get) => get(chosenMutedAtom) || get(isSoundRefusedAtom) || get(isEchoMutedAtom),
  (_get, set, isMuted: boolean) => {
    set(chosenMutedAtom, isMuted);
    set(isSoundRefusedAtom, false);
    set(isEchoMutedAtom, false);
  },
);

export const useVolumeValue = () => useAtomValue(volumeAtom);
export const useMutedValue = () => useAtomValue(mutedAtom);
export const useSetVolume = () => useSetAtom(volumeAtom);
export const useSetMuted = () => useSetAtom(mutedAtom);

/** Those that count as the user's activation on a touch screen, too: there `pointerdown` doesn't. */
const GESTURES = ["click", "touchend", "keydown"];

/** A key on a button is followed by its click: "Unmute" would find the sound on already, and turn it off. */
const isFollowedByClick = ({ type, target }: Event) =>
  type === "keydown" && target instanceof Element && target.closest("button") !== null;

/** Mutes the presentation at once, though the viewer hasn't asked for that: the next gesture brings the sound back. */
export function muteUntilGesture(element: HTMLMediaElement): void {
  element.muted = true;
  if (sharedStore.get(isSoundRefusedAtom)) return;
  sharedStore.set(isSoundRefusedAtom, true);
  const waiting = new AbortController();
  const restoreSound = (event: Event) => {
    if (isFollowedByClick(event)) return;
    waiting.abort();
    sharedStore.set(isSoundRefusedAtom, false);
  };
  for (const gesture of GESTURES) {
    window.addEventListener(gesture, restoreSound, { signal: waiting.signal });
  }
}

/** The browser asks for a gesture first. Other errors mean that the element was paused or loaded anew meanwhile. */
export const isPlayRefusal = (error: unknown) => (error as Error).name === "NotAllowedError";

/**
 * Starts the presentation's element, without its sound if the browser asks for a gesture first: Safari does so for each
 * new element, although the viewer has turned the sound on before. The next gesture brings the sound back.
 */
export async function playMedia(element: HTMLMediaElement): Promise<void> {
  const wasMuted = element.muted;
  try {
    await element.play();
  } catch (error) {
    if ((wasMuted && element.muted) || !isPlayRefusal(error)) throw error;
    muteUntilGesture(element);
    await element.play();
  }
}
