import { type ReactNode, useDeferredValue } from "react";

/** Renders its children at low priority, after urgent updates and without blocking input. */
export function RenderLater({ children }: { children: ReactNode }) {
  return useDeferredValue(true, false) ? children : null;
}
