import { FingerprintPattern } from "lucide-react";
import { type ReactNode, useState } from "react";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { useAtomValue } from "../../stores/sharedStore";
import { DrmBadge } from "../../ui/DrmBadge";
import { mergeClassNames } from "../../ui/mergeClassNames";

/** The black preview area, with the badge for invisible protection on top. */
export function PreviewFrame({ isLive, children }: { isLive: boolean; children: ReactNode }) {
  const isForensicNext = useAtomValue(forensicActiveAtom);
  const [isForensic, setForensic] = useState(isForensicNext);
  // A live presentation keeps the protection that it began with.
  if (!isLive && isForensic !== isForensicNext) setForensic(isForensicNext);

  return (
    <div
      data-theme="dark"
      className={mergeClassNames(
        "relative isolate aspect-41/20 bg-stage text-ink",
        isLive && "outline-2 outline-offset-2 outline-live",
      )}
    >
      {children}
      {isForensic && (
        <span className="absolute top-2 left-2 z-20 inline-flex h-[22px] items-center gap-1.5 rounded-sm bg-glass pr-2 pl-1.5 text-body-xs font-medium">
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
