import { useCallback } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useMeetingRoomStreams } from "../streams/meetingRoomStreams";

/** Returns the function that puts a presentation on this viewer's own stage. */
export function useSelectActiveStream(
  meetingId: string,
  forceShowOverlay: () => void,
): (roomId: string) => void {
  const { setActiveRoomId } = useMeetingRoomStreams();
  return useCallback(
    (roomId) => {
      setActiveRoomId(roomId);
      forceShowOverlay();
      mixpanelService.track(MixpanelEvent.MeetingRoomSelectActiveStream, {
        meetingRoomId: meetingId,
        streamId: roomId,
      });
    },
    [meetingId, forceShowOverlay, setActiveRoomId],
  );
}
