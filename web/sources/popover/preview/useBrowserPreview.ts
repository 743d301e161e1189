import { useMemo } from "react";
import { webPublisherLifecycleView } from "../../../publishing/realTime/createWebPublisherController";
import { webPublisherAtom } from "../../../publishing/realTime/webPublisherController";
import { selectedBrowserFileAtom } from "../../../stores/browserFileList";
import { useAtomValue } from "../../../stores/sharedStore";
import { previewOfFile } from "./filePreview";
import type { PopoverPreview } from "./popoverPreview";
import { previewOfCapture } from "./previewOfCapture";

/** A capture or a file that the browser would send in real time. */
export function useBrowserPreview(): PopoverPreview | null {
  const { lifecycle } = useAtomValue(webPublisherAtom);
  const { previewStream, file: held } = webPublisherLifecycleView(lifecycle);
  const file = useAtomValue(selectedBrowserFileAtom);
  const isLive = file !== undefined && file === held && lifecycle.status !== "preview";
  return useMemo(() => {
    if (previewStream) return previewOfCapture(previewStream);
    return file ? previewOfFile(file, isLive) : null;
  }, [previewStream, file, isLive]);
}
