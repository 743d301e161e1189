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

/** By stream name. Those that wait for their turn can be seeked, too. */
const handlersAtom = atom<ReadonlyMap<string, ProgressiveSeek>>(new Map());

/** Without a handler, the upload is given up. */
export const progressiveSeekHandlerAtom = atom(
  null,
  (get, set, { assetId, handler }: { assetId: string; handler: ProgressiveSeek | null }) => {
    const handlers = new Map(get(handlersAtom));
    const name = streamNameFromFile(assetId);
    if (handler) handlers.set(name, handler);
    else handlers.delete(name);
    set(handlersAtom, handlers);
  },
);

/** @public */
export const hasProgressiveSeekHandlerAtom = atom((get) => get(handlersAtom).size > 0);

/** Null unless this page uploads that very file: another file's segmenter would answer with its own positions. */
export const progressiveSeekOf = (get: Getter, assetId: string | null | undefined): ProgressiveSeek | null =>
  (assetId && get(handlersAtom).get(streamNameFromFile(assetId))) || null;
