import { type ReactNode, useDeferredValue } from "react";

/** Comes after what is urgent, and is rendered in pieces between which the page answers its events. */
export function RenderLater({ children }: { children: ReactNode }) {
  return useDeferredValue(true, false) ? children : null;
}
