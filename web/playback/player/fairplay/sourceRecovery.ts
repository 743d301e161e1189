import { listen } from "../../../lib/listen";

const ROOM_TOLERANCE_SECONDS = 0.5;
const MEDIA_ERR_DECODE = 3;
const MEDIA_ERR_SRC_NOT_SUPPORTED = 4;

/** Sends the element to the room's position. Returns whether it had to move. */
export function jumpToRoomPosition(element: HTMLMediaElement, playhead: { position: number }): boolean {
  const isAway = Math.abs(element.currentTime - playhead.position) > ROOM_TOLERANCE_SECONDS;
  if (isAway) element.currentTime = playhead.position;
  return isAway;
}

/** Runs `task` after a while, unless the signal has aborted or its reason is gone by then. */
export function scheduleUnlessStale(
  signal: AbortSignal,
  task: () => void,
  delayMs: number,
  isStale: () => boolean,
): void {
  if (signal.aborted) return;
  const timer = setTimeout(() => signal.aborted || isStale() || task(), delayMs);
  signal.addEventListener("abort", () => clearTimeout(timer), { once: true });
}

/** Returns the function that tells whether somebody else has given the element another source since. */
export function createSourceStalenessCheck(element: HTMLMediaElement, url: string): () => boolean {
  const initial = element.getAttribute("src");
  return () => ![initial, url].includes(element.getAttribute("src"));
}

export const isRecoverableMediaError = (code: number | undefined): boolean =>
  code === MEDIA_ERR_DECODE || code === MEDIA_ERR_SRC_NOT_SUPPORTED;

interface MediaErrorRetryOptions {
  delayMs?: number;
  maxRetries?: number;
  /** Gives the element its source, and plays it. */
  load(): void;
  /** Another error, or one more than `maxRetries`. */
  onGivenUp?(): void;
}

/** Loads a screenshare again after a decode or source error on iOS. Returns the function that ends it. */
export function retryOnIosMediaError(
  element: HTMLMediaElement,
  url: string,
  { delayMs = 3000, maxRetries = 15, load, onGivenUp }: MediaErrorRetryOptions,
): () => void {
  const ending = new AbortController();
  const isStale = createSourceStalenessCheck(element, url);
  let retries = 0;
  const stopListening = listen(element, {
    error() {
      const { error, readyState } = element;
      console.error(
        `[FairPlay screenshare] iOS ERROR code=${error?.code} message="${error?.message}" readyState=${readyState}`,
      );
      if (!isRecoverableMediaError(error?.code) || retries >= maxRetries) {
        onGivenUp?.();
        return;
      }
      retries += 1;
      scheduleUnlessStale(ending.signal, load, delayMs, isStale);
    },
  });
  return () => {
    ending.abort();
    stopListening();
  };
}
