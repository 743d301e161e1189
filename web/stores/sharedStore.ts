import type { Atom } from "jotai";
import { getDefaultStore } from "jotai";
import { useCallback } from "react";

export type { Atom, Getter, PrimitiveAtom, WritableAtom } from "jotai";
export { atom, useAtom, useAtomValue, useSetAtom } from "jotai";

/** The page's one store: plain functions read and write the same atoms as the components, without a provider. */
export const sharedStore = getDefaultStore();

/** For callbacks of a component: reads the atom when it is called, and doesn't render anew with it. */
export function useAtomGetter<Value>(target: Atom<Value>): () => Value {
  return useCallback(() => sharedStore.get(target), [target]);
}

/** Calls back with the value now and after each change. Returns the unsubscribe function. */
export function followAtom<Value>(target: Atom<Value>, listener: (value: Value) => void): () => void {
  const unsubscribe = sharedStore.sub(target, () => listener(sharedStore.get(target)));
  listener(sharedStore.get(target));
  return unsubscribe;
}

/** Resolves once the atom is true. Rejects with the signal's reason as soon as it is aborted. */
export async function untilTrue(target: Atom<boolean>, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  if (sharedStore.get(target)) return;
  await new Promise<void>((resolve, reject) => {
    const unsubscribe = sharedStore.sub(target, () => {
      if (!sharedStore.get(target)) return;
      unsubscribe();
      resolve();
    });
    signal?.addEventListener(
      "abort",
      () => {
        unsubscribe();
        reject(signal.reason);
      },
      { once: true },
    );
  });
}

/** Resolves with whether the atom is true by then, as soon as it is. */
export async function isTrueWithin(target: Atom<boolean>, limitMs: number): Promise<boolean> {
  const waiting = new AbortController();
  const timer = setTimeout(() => waiting.abort(), limitMs);
  await untilTrue(target, waiting.signal).catch(() => {});
  clearTimeout(timer);
  return !waiting.signal.aborted;
}
