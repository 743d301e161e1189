import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { copyText } from "../../ui/clipboard";
import { toast } from "../../ui/toast";

/** The address for a browser, whatever this page runs in. */
export async function copyMeetingLink(meetingId: string): Promise<void> {
  const link = `${window.location.origin}/web/meeting/${encodeURIComponent(meetingId)}`;
  if (!(await copyText(link))) return toast.error("Failed to copy to clipboard");
  toast.info("Meeting link copied");
  mixpanelService.track(MixpanelEvent.MeetingRoomCopyMeetingLink);
}
