import { useEffect } from "react";
import { hostCapabilities } from "../../platform/platform";
import { useOnDemand } from "../../ui/onDemand";

const loadHandoff = () => import("../../sources/detached/handoff");

/**
 * The window that shares a screen for a meeting client closes some seconds after its page has gone, unless the next page
 * tells it that this was a reload. The presenter's part can load too late for that.
 */
export function useKeepDetachedWindow(meetingId: string | undefined): void {
  const isNeeded = Boolean(meetingId) && hostCapabilities().isMeetingClient;
  const handoff = useOnDemand(loadHandoff, isNeeded).loaded;
  useEffect(() => {
    if (!isNeeded || !handoff) return;
    const endAnnouncing = handoff.keepAnnouncingMeetingAlive(meetingId);
    const leave = () => handoff.announceCallEnded(meetingId);
    window.addEventListener("pagehide", leave);
    return () => {
      endAnnouncing();
      window.removeEventListener("pagehide", leave);
    };
  }, [isNeeded, handoff, meetingId]);
}
