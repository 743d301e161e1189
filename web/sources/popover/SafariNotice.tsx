import { TriangleAlert, X } from "lucide-react";
import { useState } from "react";
import { isSafari } from "../../platform/platform";
import { useAtomValue } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { liveCaptureAtom, readyCaptureAtom } from "../presenting/presenting";

/** Safari sends a captured screen at a low frame rate. */
export function SafariNotice() {
  const hasCapture = [useAtomValue(readyCaptureAtom), useAtomValue(liveCaptureAtom)].some(Boolean);
  const [isDismissed, setDismissed] = useState(false);
  if (!hasCapture || isDismissed || !isSafari()) return null;
  return (
    <p role="status" className="mb-2 flex items-center gap-2 text-body-xs text-ink-muted">
      <TriangleAlert size={16} className="shrink-0 text-warning" aria-hidden />
      For smoother video performance, we recommend using Chrome as your default browser.
      <IconButton label="Dismiss" size="sm" onClick={() => setDismissed(true)}>
        <X size={16} />
      </IconButton>
    </p>
  );
}
