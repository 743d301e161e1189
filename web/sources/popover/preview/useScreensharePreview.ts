import { useMemo } from "react";
import { screensharePreviewStreamAtom } from "../../../publishing/whip/screenshareState";
import { useAtomValue } from "../../../stores/sharedStore";
import { isDetachedReadyAtom } from "../../presenting/detachedPipeline";
import type { PopoverPreview } from "./popoverPreview";
import { previewOfCapture } from "./previewOfCapture";

/** A capture for a buffered screenshare. */
export function useScreensharePreview(): PopoverPreview | null {
  const stream = useAtomValue(screensharePreviewStreamAtom);
  const isDetached = useAtomValue(isDetachedReadyAtom);
  return useMemo(() => {
    if (stream) return previewOfCapture(stream);
    return isDetached ? { text: "Preview is in the Quorvane window" } : null;
  }, [stream, isDetached]);
}
