import { useEffect } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";

/** `roomId`: whose marked video a guest may not see. */
export function useForensicGuestReport(roomId: string | null, meetingId: string): void {
  useEffect(() => {
    if (!roomId) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomForensicWatermarkError, {
      roomId,
      publisherRoomId: roomId,
      meetingRoomId: meetingId,
      errorType: "guest",
    });
  }, [roomId, meetingId]);
}
