import { useNavigate } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isMobileOrTablet, Platform } from "../../platform/platform";
import { AppRoute } from "../../platform/routePaths";
import { useZoomCollaborationContext } from "./useZoomCollaborationContext";

/** Leaves the meeting when collaborate mode ends. Phones and tablets watch without it. */
export function useZoomCollaborateGuard(): void {
  const navigate = useNavigate();
  useZoomCollaborationContext({
    skipInitialCheck: true,
    onContextCheck(inCollaborate) {
      if (inCollaborate || isMobileOrTablet()) return;
      mixpanelService.track(MixpanelEvent.MeetingRoomStopCollaborateMode, { platform: Platform.ZOOM });
      void navigate(AppRoute.ZOOM_WAITING_ROOM, { replace: true });
    },
  });
}
