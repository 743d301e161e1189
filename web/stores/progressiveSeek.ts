import { streamNameFromFile } from "../lib/fileNames";
import { atom, useAtomValue } from "./sharedStore";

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

type Registration = { assetId: string; handler: ProgressiveSeek } | null;

const registrationAtom = atom<Registration>(null);

/** The handler of the page's latest upload, whichever file that is. */
export const progressiveSeekHandlerAtom = atom(
  (get) => get(registrationAtom)?.handler ?? null,
  (_get, set, registration: Registration) => set(registrationAtom, registration),
);

/** Null unless this page uploads that very file: another file's segmenter would answer with its own positions. */
export function useProgressiveSeek(assetId: string | null | undefined): ProgressiveSeek | null {
  const registration = useAtomValue(registrationAtom);
  if (!registration || !assetId) return null;
  return streamNameFromFile(assetId) === streamNameFromFile(registration.assetId)
    ? registration.handler
    : null;
}

/** @public */
export const hasProgressiveSeekHandlerAtom = atom((get) => get(progressiveSeekHandlerAtom) !== null);
