import { useEffect } from "react";
import { mixpanelService } from "../../analytics/service";

/** Everything that is tracked while the meeting is open belongs to it. */
export function useAnalyticsMeetingId(meetingId: string | undefined): void {
  useEffect(() => {
    mixpanelService.setMeetingId(meetingId ?? null);
    return () =>
      queueMicrotask(() => {
        // The next meeting's page may have taken over already.
        if (mixpanelService.getMeetingId() === meetingId) mixpanelService.setMeetingId(null);
      });
  }, [meetingId]);
}
