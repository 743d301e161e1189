import { useEffect, useState } from "react";
import { Navigate, useNavigate } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { Platform } from "../../platform/platform";
import { AppRoute, hostMeetingPath } from "../../platform/routePaths";
import { currentIdentityAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { Button } from "../../ui/Button";
import { LogoSignature } from "../../ui/LogoSignature";
import { toast } from "../../ui/toast";
import { HostNotice } from "../HostNotice";
import { AddZoomAppButton } from "./AddZoomAppButton";
import { useZoomCollaborationContext } from "./useZoomCollaborationContext";
import { useZoomPluginState } from "./useZoomPluginState";
import { needsCollaborateMode, zoomMeetingIdAtom, zoomUserContextAtom } from "./zoomState";

const platform = Platform.ZOOM;

export default function ZoomWaitingRoomPage() {
  const navigate = useNavigate();
  const zoomUser = useAtomValue(zoomUserContextAtom);
  const meetingId = useAtomValue(zoomMeetingIdAtom);
  const identity = useAtomValue(currentIdentityAtom);
  const { enterCollaborateMode } = useZoomPluginState();
  const [isEntering, setIsEntering] = useState(false);

  useEffect(() => mixpanelService.track(MixpanelEvent.MeetingRoomOpenWaitingRoom, { platform }), []);
  useZoomCollaborationContext({
    skipInitialCheck: true,
    isChangeAwaited: isEntering,
    onContextCheck(inCollaborate) {
      if (inCollaborate && meetingId) void navigate(hostMeetingPath("zoom", meetingId), { replace: true });
    },
  });

  const enter = () => {
    setIsEntering(true);
    enterCollaborateMode().catch((error: unknown) => {
      console.error("[ZoomWaitingRoom] Timeout for enter collaboration mode, error:", error);
      setIsEntering(false);
      toast.error(
        "Zoom didn't start collaborate mode",
        'If somebody else has started it, click "join" in Zoom\'s main window. Otherwise ask the host to start it.',
        { group: "zoom-collaborate" },
      );
    });
  };

  if (!needsCollaborateMode()) return <Navigate to={AppRoute.ZOOM_LOGIN} replace />;
  // Zoom refuses the mode to everybody who hasn't added the app, and lets them in by its own button.
  if (zoomUser?.status !== "authorized") {
    return (
      <HostNotice>
        <h1 className="text-h3">Welcome {identity?.name || zoomUser?.screenName || "Guest"}</h1>
        <p>
          Please wait for someone to start collaboration or click "join" in the main window if anyone else did
        </p>
        {zoomUser?.status === "authenticated" && <AddZoomAppButton />}
      </HostNotice>
    );
  }
  return (
    <HostNotice>
      <LogoSignature />
      <p>Activate collaborate mode to connect Tessavon Quorvane</p>
      <Button loading={isEntering} onClick={enter}>
        {isEntering ? "Entering..." : "Get started"}
      </Button>
    </HostNotice>
  );
}
