import { useState } from "react";

/** Whether the pointer is on an element, which takes `pointer` as its props. */
export function usePointedAt() {
  const [isPointedAt, setPointedAt] = useState(false);
  return {
    isPointedAt,
    // React misses the enter event of an element that appears under the pointer.
    pointer: { onPointerOver: () => setPointedAt(true), onPointerLeave: () => setPointedAt(false) },
  };
}
