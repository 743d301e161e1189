import { hostCapabilities } from "../platform/platform";
import { toast } from "./toast";
import { useCopy } from "./useCopy";

const MEETING_LINK_COPIED_MS = 2000;

export const showMeetingLinkCopied = () =>
  toast.info(
    "Meeting link copied",
    hostCapabilities().renewsMeetingIds ? "It works for today's meeting only." : undefined,
  );

export function useCopyMeetingLink(): { copied: boolean; copyMeetingLink: () => Promise<void> } {
  const { isCopied, copy } = useCopy(MEETING_LINK_COPIED_MS);
  return {
    copied: isCopied,
    async copyMeetingLink() {
      if (await copy(window.location.href)) showMeetingLinkCopied();
    },
  };
}
