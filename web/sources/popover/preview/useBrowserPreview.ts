import { useMemo } from "react";
import { webPublisherAtom } from "../../../publishing/realTime/webPublisherController";
import { selectedBrowserFileAtom } from "../../../stores/browserFileList";
import { useAtomValue } from "../../../stores/sharedStore";
import { previewOfFile } from "./filePreview";
import type { PopoverPreview } from "./popoverPreview";
import { previewOfCapture } from "./previewOfCapture";

/** A capture or a file that the browser would send in real time. */
export function useBrowserPreview(): PopoverPreview | null {
  const { phase, capture, file: held } = useAtomValue(webPublisherAtom);
  const file = useAtomValue(selectedBrowserFileAtom);
  const isLive = file !== undefined && file === held && phase !== "ready";
  return useMemo(() => {
    if (capture) return previewOfCapture(capture);
    return file ? previewOfFile(file, isLive) : null;
  }, [capture, file, isLive]);
}
