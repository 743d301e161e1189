import { useEffect } from "react";
import { useNavigate, useParams } from "react-router";
import { authActions } from "../account/useAuthActions";
import { probeHardwareDrmEarly } from "../platform/hardwareDrm";
import { detectPlatform } from "../platform/platform";
import { buildLoginRedirectUrl } from "../platform/routePaths";
import { useServerTimeSync } from "../playback/sync/serverClock";
import { useApplyWorkspaceSecurityDefaults } from "../policy/useApplyWorkspaceSecurityDefaults";
import { usePublisherHeartbeat } from "../realtime/publisherHeartbeat";
import { meetingDamAssetIdAtom } from "../stores/activityState";
import { useAtomValue } from "../stores/sharedStore";
import { DialogManager } from "../ui/DialogManager";
import { LoadingView } from "../ui/LoadingView";
import { toast } from "../ui/toast";
import { MeetingRoom } from "./MeetingRoom";
import { useAnalyticsMeetingId } from "./session/useAnalyticsMeetingId";
import { useAndroidLandscapeLock } from "./session/useAndroidLandscapeLock";
import { useAnnounceInMeeting } from "./session/useAnnounceInMeeting";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { useMeetingPermissionsQuery } from "./session/useMeetingPermissionsQuery";
import { useMeetingRoomAuth } from "./session/useMeetingRoomAuth";
import { WorkspaceSwitchingOverlay } from "./session/WorkspaceSwitchingOverlay";
import { permissionSetters } from "./state/permissionSetters";
import { useViewerStreamReporter } from "./streams/useViewerStreamReporter";

/** Everybody in a meeting sees this page, wherever they opened it. */
export default function MeetingRoomPage() {
  const { id: meetingId } = useParams();
  const { isGuest, isAuthenticated } = useMeetingIdentity();
  const { isLoading: isArriving } = useMeetingRoomAuth();
  const permissions = useMeetingPermissionsQuery(meetingId);
  const isStreaming = useAtomValue(meetingDamAssetIdAtom) !== null;

  useEffect(() => {
    if (isGuest) permissionSetters.setRole("viewer");
  }, [isGuest]);
  useEffect(() => void probeHardwareDrmEarly(), []);
  // Who presents there is no news on the sign-in page, nor for whoever signs in next.
  useEffect(() => toast.dismissNews, []);
  useAnalyticsMeetingId(meetingId);
  useServerTimeSync();
  useApplyWorkspaceSecurityDefaults();
  useAndroidLandscapeLock();
  useAnnounceInMeeting(meetingId);
  usePublisherHeartbeat({ isStreaming });
  useViewerStreamReporter(meetingId);
  useSignInAgain(permissions.isAuthError);

  if (!meetingId || isArriving || !isAuthenticated || permissions.isLoading || permissions.isAuthError) {
    return <LoadingView />;
  }
  return (
    <>
      <MeetingRoom key={meetingId} meetingId={meetingId} />
      <WorkspaceSwitchingOverlay />
      <DialogManager />
    </>
  );
}

/** The service does not know this participant (any more). */
function useSignInAgain(isRefused: boolean): void {
  const navigate = useNavigate();
  useEffect(() => {
    if (!isRefused) return;
    authActions.clearAllAuth();
    void navigate(buildLoginRedirectUrl(detectPlatform(), window.location), { replace: true });
  }, [isRefused, navigate]);
}
