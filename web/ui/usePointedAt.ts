import { type PointerEvent, useEffect, useRef, useState } from "react";

/** A finger is gone after each tap, and often taps again. */
const AFTER_TAP_MS = 2000;

/** Whether the pointer is on an element, which takes `pointer` as its props. */
export function usePointedAt() {
  const [isPointedAt, setPointedAt] = useState(false);
  const afterTap = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(afterTap.current), []);
  return {
    isPointedAt,
    pointer: {
      // React misses the enter event of an element that appears under the pointer.
      onPointerOver() {
        clearTimeout(afterTap.current);
        setPointedAt(true);
      },
      onPointerLeave({ pointerType }: PointerEvent) {
        clearTimeout(afterTap.current);
        if (pointerType === "touch") afterTap.current = setTimeout(setPointedAt, AFTER_TAP_MS, false);
        else setPointedAt(false);
      },
    },
  };
}
