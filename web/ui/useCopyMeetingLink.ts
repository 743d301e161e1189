import { useEffect, useState } from "react";
import { hostCapabilities } from "../platform/platform";
import { copyText } from "./clipboard";
import { toast } from "./toast";

const COPIED_MS = 2000;

export const showMeetingLinkCopied = () =>
  toast.info(
    "Meeting link copied",
    hostCapabilities().renewsMeetingIds ? "It works for today's meeting only." : undefined,
  );

export function useCopyMeetingLink(): { copied: boolean; copyMeetingLink: () => Promise<void> } {
  /** When the link was last copied; 0 once the button no longer says so. */
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);

  return {
    copied: copiedAt > 0,
    async copyMeetingLink() {
      if (!(await copyText(window.location.href))) return;
      setCopiedAt(Date.now());
      showMeetingLinkCopied();
    },
  };
}
