import { FingerprintPattern } from "lucide-react";
import { type ReactNode, useState } from "react";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { useAtomValue } from "../../stores/sharedStore";
import { DrmBadge } from "../../ui/DrmBadge";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { toast } from "../../ui/toast";

interface PreviewFrameProps {
  isLive: boolean;
  onFileDrop(files: File[]): void;
  children: ReactNode;
}

/** The black preview area, with the badge for invisible protection on top. */
export function PreviewFrame({ isLive, onFileDrop, children }: PreviewFrameProps) {
  const [isDraggedOver, setDraggedOver] = useState(false);
  const isForensicNext = useAtomValue(forensicActiveAtom);
  const [isForensic, setForensic] = useState(isForensicNext);
  // A live presentation keeps the protection that it began with.
  if (!isLive && isForensic !== isForensicNext) setForensic(isForensicNext);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the list below adds files by keyboard too.
    <div
      data-theme="dark"
      onDragOver={(event) => {
        if (!event.dataTransfer.types.includes("Files")) return;
        event.preventDefault();
        setDraggedOver(true);
      }}
      onDragLeave={() => setDraggedOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        setDraggedOver(false);
        const { files: dropped, items } = event.dataTransfer;
        const isFolder = Array.from(items, (item) => item.webkitGetAsEntry()?.isDirectory);
        if (isFolder.includes(true)) toast.info("Open the folder and drop its films.");
        const files = [...dropped].filter((_, index) => !isFolder[index]);
        if (files.length > 0) onFileDrop(files);
      }}
      className={mergeClassNames(
        "relative isolate aspect-41/20 bg-stage text-ink",
        isLive && "outline-2 outline-offset-2 outline-live",
        isDraggedOver && "outline-2 outline-offset-2 outline-accent",
      )}
    >
      {children}
      {isForensic && (
        <span className="absolute top-2 left-2 z-cover inline-flex h-[22px] items-center gap-1.5 rounded-sm bg-glass pr-2 pl-1.5 text-body-xs font-medium">
          <FingerprintPattern size={12} aria-hidden />
          Forensic watermarking
        </span>
      )}
    </div>
  );
}

export function EmptyPreview() {
  const isDrm = useAtomValue(drmActiveAtom);
  return (
    <div className="absolute inset-0 grid place-items-center text-body-sm text-ink-muted">
      Add something to present
      {isDrm && <DrmBadge size="full" className="absolute top-2 left-2" />}
    </div>
  );
}
