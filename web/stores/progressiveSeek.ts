import { atom } from "./sharedStore";

/**
 * Makes the local segmenter continue at a file time. Resolves with the position of that time in the
 * playlist, or rejects with `SeekSupersededError` when a newer seek replaced this one.
 */
export type ProgressiveSeek = (fileTime: number) => Promise<{ localPosition: number }>;

export class SeekSupersededError extends Error {
  override readonly name = "SeekSupersededError";

  constructor(generation: number, currentGeneration: number) {
    super(`Seek superseded (gen ${generation} < ${currentGeneration})`);
  }
}

// Boxed, because a primitive atom would call a function it is given as an updater.
const registrationAtom = atom<{ handler: ProgressiveSeek | null }>({ handler: null });

/** Set only on the page that is still uploading the presented file. */
export const progressiveSeekHandlerAtom = atom(
  (get) => get(registrationAtom).handler,
  (_get, set, handler: ProgressiveSeek | null) => set(registrationAtom, { handler }),
);

export const hasProgressiveSeekHandlerAtom = atom((get) => get(progressiveSeekHandlerAtom) !== null);
