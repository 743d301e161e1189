import type { Atom } from "jotai";
import { getDefaultStore } from "jotai";
import { useCallback } from "react";

export type { Atom, Getter, PrimitiveAtom, WritableAtom } from "jotai";
export { atom, useAtom, useAtomValue, useSetAtom } from "jotai";

/** The page's one store: plain functions read and write the same atoms as the components, without a provider. */
export const sharedStore = getDefaultStore();

/** Reads the atom when called, without re-rendering the component that asked. */
export function useAtomGetter<Value>(target: Atom<Value>): () => Value {
  return useCallback(() => sharedStore.get(target), [target]);
}
