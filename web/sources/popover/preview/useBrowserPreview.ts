import { useMemo } from "react";
import { webPublisherAtom } from "../../../publishing/realTime/webPublisherController";
import { selectedBrowserFileAtom } from "../../../stores/browserFileList";
import { useAtomValue } from "../../../stores/sharedStore";
import { previewOfFile } from "./filePreview";
import type { PopoverPreview } from "./popoverPreview";
import { previewOfCapture } from "./previewOfCapture";

/** A capture or a file that the browser would send in real time. */
export function useBrowserPreview(): PopoverPreview | null {
  const { lifecycle } = useAtomValue(webPublisherAtom);
  const stream = lifecycle.status === "idle" ? null : lifecycle.previewStream;
  const file = useAtomValue(selectedBrowserFileAtom);
  return useMemo(() => {
    if (stream) return previewOfCapture(stream);
    return file ? previewOfFile(file) : null;
  }, [stream, file]);
}
