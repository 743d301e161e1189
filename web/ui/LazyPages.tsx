import { type ComponentType, lazy, type ReactNode, Suspense } from "react";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";

const loadedPagesAtom = atom(0);

/** A page whose module is loaded when it is first shown, below a `PageBoundary`. */
export function lazyPage(load: () => Promise<{ default: ComponentType }>): ComponentType {
  return lazy(async () => {
    const module = await load();
    // Once React has it, too.
    setTimeout(() => sharedStore.set(loadedPagesAtom, (count) => count + 1));
    return module;
  });
}

/**
 * Shows `fallback` until the page is loaded, and then the page at once: what React reveals by itself, it holds back
 * until the fallback has been seen for 300 ms. An update isn't held back.
 */
export function PageBoundary({ fallback, children }: { fallback: ReactNode; children: ReactNode }) {
  useAtomValue(loadedPagesAtom);
  return <Suspense fallback={fallback}>{children}</Suspense>;
}
