import { useCallback } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { activeRoomIdAtom, isStageUnreachableAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { watchAgain } from "../stage/watchAgain";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";

/** Returns the function that puts a presentation on this viewer's own stage. */
export function useSelectActiveStream(
  meetingId: string,
  forceShowOverlay: () => void,
): (roomId: string) => void {
  return useCallback(
    (roomId) => {
      const isUnreachable =
        sharedStore.get(isStageUnreachableAtom) && sharedStore.get(activeRoomIdAtom) === roomId;
      meetingRoomStreams.setActiveRoomId(roomId);
      // The stage stays with the room, and would wait for a connection that nobody tries.
      if (isUnreachable) watchAgain();
      forceShowOverlay();
      mixpanelService.track(MixpanelEvent.MeetingRoomSelectActiveStream, {
        meetingRoomId: meetingId,
        streamId: roomId,
      });
    },
    [meetingId, forceShowOverlay],
  );
}
