import { streamNameFromFile } from "../lib/fileNames";
import { atom, type Getter } from "./sharedStore";

/**
 * Makes the local segmenter continue at a file time. Resolves once that is stored, or can't be for now; rejects with
 * `SeekSupersededError` when a newer seek replaced this one.
 */
export type ProgressiveSeek = (fileTime: number) => Promise<void>;

export class SeekSupersededError extends Error {
  override readonly name = "SeekSupersededError";

  constructor(generation: number, currentGeneration: number) {
    super(`Seek superseded (gen ${generation} < ${currentGeneration})`);
  }
}

/** Without a handler, the upload is given up. */
type Registration = { assetId: string; handler: ProgressiveSeek | null };

/** By stream name, the latest upload last. Those that wait for their turn can be seeked, too. */
const handlersAtom = atom<ReadonlyMap<string, ProgressiveSeek>>(new Map());

/** The handler of the page's latest upload, whichever file that is. */
export const progressiveSeekHandlerAtom = atom(
  (get) => [...get(handlersAtom).values()].at(-1) ?? null,
  (get, set, { assetId, handler }: Registration) => {
    const handlers = new Map(get(handlersAtom));
    const name = streamNameFromFile(assetId);
    handlers.delete(name);
    if (handler) handlers.set(name, handler);
    set(handlersAtom, handlers);
  },
);

/** Null unless this page uploads that very file: another file's segmenter would answer with its own positions. */
export const progressiveSeekOf = (get: Getter, assetId: string | null | undefined): ProgressiveSeek | null =>
  (assetId && get(handlersAtom).get(streamNameFromFile(assetId))) || null;

/** @public */
export const hasProgressiveSeekHandlerAtom = atom((get) => get(progressiveSeekHandlerAtom) !== null);
