import { useMemo } from "react";
import { selectedSourceTypeAtom } from "../../../stores/selectedSource";
import { useAtomValue } from "../../../stores/sharedStore";
import type { PopoverPreview } from "./popoverPreview";

/** A 3D scene can be loaded only while it is presented. */
export function useScenePreview(): PopoverPreview | null {
  const isSelected = useAtomValue(selectedSourceTypeAtom) === "miris";
  return useMemo(
    () => (isSelected ? { text: "The 3D scene appears when you start presenting" } : null),
    [isSelected],
  );
}
