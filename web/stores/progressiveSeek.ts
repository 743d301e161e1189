import { streamNameFromFile } from "../lib/fileNames";
import { atom, type Getter } from "./sharedStore";

/**
 * Makes the local segmenter continue at a file time. Resolves once that is stored, or can't be for now; rejects with
 * `SeekSupersededError` when a newer seek replaced this one. The position is that in a playlist that lists every segment
 * before it: what viewers play has the file's own times.
 */
export type ProgressiveSeek = (fileTime: number) => Promise<{ localPosition: number }>;

export class SeekSupersededError extends Error {
  override readonly name = "SeekSupersededError";

  constructor(generation: number, currentGeneration: number) {
    super(`Seek superseded (gen ${generation} < ${currentGeneration})`);
  }
}

/** By stream name, the latest upload last. Those that wait for their turn can be seeked, too. */
const handlersAtom = atom<ReadonlyMap<string, ProgressiveSeek>>(new Map());

/**
 * The handler of the page's latest upload, whichever film that is: to seek in a certain one, take `progressiveSeekOf`.
 * Written without a handler, an upload is given up.
 */
export const progressiveSeekHandlerAtom = atom(
  (get) => [...get(handlersAtom).values()].at(-1) ?? null,
  (get, set, { assetId, handler }: { assetId: string; handler: ProgressiveSeek | null }) => {
    const handlers = new Map(get(handlersAtom));
    const name = streamNameFromFile(assetId);
    handlers.delete(name);
    if (handler) handlers.set(name, handler);
    set(handlersAtom, handlers);
  },
);

/** @public */
export const hasProgressiveSeekHandlerAtom = atom((get) => get(progressiveSeekHandlerAtom) !== null);

/** Null unless this page uploads that very file: another file's segmenter would answer with its own positions. */
export const progressiveSeekOf = (get: Getter, assetId: string | null | undefined): ProgressiveSeek | null =>
  (assetId && get(handlersAtom).get(streamNameFromFile(assetId))) || null;
