import { useNavigate } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { Platform } from "../../platform/platform";
import { AppRoute } from "../../platform/routePaths";
import { useZoomCollaborationContext } from "./useZoomCollaborationContext";
import { needsCollaborateMode } from "./zoomState";

/** Leaves the meeting when collaborate mode ends, where it is needed. */
export function useZoomCollaborateGuard(): void {
  const navigate = useNavigate();
  useZoomCollaborationContext({
    skipInitialCheck: true,
    onContextCheck(inCollaborate) {
      if (inCollaborate || !needsCollaborateMode()) return;
      mixpanelService.track(MixpanelEvent.MeetingRoomStopCollaborateMode, { platform: Platform.ZOOM });
      void navigate(AppRoute.ZOOM_WAITING_ROOM, { replace: true });
    },
  });
}
