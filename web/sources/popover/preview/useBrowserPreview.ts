import { useEffect, useMemo, useState } from "react";
import { webPublisherAtom } from "../../../publishing/realTime/webPublisherController";
import { localFileListAtom } from "../../../stores/browserFileList";
import { atom, useAtomValue } from "../../../stores/sharedStore";
import type { PopoverPreview } from "./popoverPreview";

const selectedFileAtom = atom((get) => {
  const { files, selectedId } = get(localFileListAtom);
  return files.find(({ id }) => id === selectedId)?.file;
});

export function useCapturePreview(): PopoverPreview | null {
  const { lifecycle } = useAtomValue(webPublisherAtom);
  const stream = lifecycle.status === "idle" ? null : lifecycle.previewStream;
  return useMemo(() => stream && { kind: "capture", stream }, [stream]);
}

export function useBrowserFilePreview(): PopoverPreview | null {
  const url = useObjectUrl(useAtomValue(selectedFileAtom));
  return useMemo(() => (url ? { kind: "file", url } : null), [url]);
}

function useObjectUrl(file: File | undefined): string | null {
  const [made, setMade] = useState<{ file: File; url: string } | null>(null);
  useEffect(() => {
    if (!file) return;
    const url = URL.createObjectURL(file);
    setMade({ file, url });
    return () => URL.revokeObjectURL(url);
  }, [file]);
  return made && made.file === file ? made.url : null;
}
