import { useEffect, useState } from "react";
import { useParams } from "react-router";
import { SessionLoading } from "../account/SessionLoading";
import { useSupportChat } from "../account/useSupportChat";
import { mixpanelService } from "../analytics/service";
import { useZoomCollaborateGuard } from "../hosts/zoom/useZoomCollaborateGuard";
import { detectHardwareDrm } from "../platform/hardwareDrm";
import { useServerTimeSync } from "../playback/sync/serverClock";
import { useMissedRules } from "../policy/missedRules";
import { useApplyWorkspaceSecurityDefaults } from "../policy/useApplyWorkspaceSecurityDefaults";
import { useMeetingConnection } from "../realtime/meetingConnection";
import { useAtomValue } from "../stores/sharedStore";
import { workspaceSwitchingAtom } from "../stores/workspaceState";
import { useOnDemand } from "../ui/onDemand";
import { Spinner } from "../ui/Spinner";
import { toast } from "../ui/toast";
import { useOnceGone } from "../ui/useOnceGone";
import { useStartWait } from "../ui/useStartWait";
import { MeetingRoom, StageLoading } from "./MeetingRoom";
import { closeVisitAhead, useMeetingVisit } from "./meetingVisit";
import { enterMeeting, entryQuestionAtom } from "./session/enterMeeting";
import { enterOnReturn } from "./session/enterOnReturn";
import { offerStopOnceLeft } from "./session/offerStop";
import { useRestWhileUnseen } from "./session/restWhileUnseen";
import { useAndroidLandscapeLock } from "./session/useAndroidLandscapeLock";
import { useAnnounceInMeeting } from "./session/useAnnounceInMeeting";
import { useKeepDetachedWindow } from "./session/useKeepDetachedWindow";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { useMeetingPermissionsQuery } from "./session/useMeetingPermissionsQuery";
import { useMeetingRoomAuth } from "./session/useMeetingRoomAuth";
import { usePresenterPanelAccess } from "./session/usePresenterPanelAccess";
import { useSignInAgain } from "./session/useSignInAgain";
import { usePermissionSetters } from "./state/permissionSetters";
import { followOthersView } from "./streams/followOthersView";
import { notePresentedHere } from "./streams/presentedElsewhere";
import { useViewerStreamReporter } from "./streams/useViewerStreamReporter";

function WaitOverlay({ title, text }: { title: string; text?: string }) {
  return (
    <div
      role="status"
      className="fixed inset-0 z-wait flex flex-col items-center justify-center gap-4 bg-page text-center text-ink"
    >
      <Spinner size={48} aria-hidden />
      <div>
        <p className="text-h3">{title}</p>
        <p className="text-ink-muted">{text}</p>
      </div>
    </div>
  );
}

function WorkspaceSwitchingOverlay() {
  const isSwitching = useAtomValue(workspaceSwitchingAtom);
  return isSwitching && <WaitOverlay title="Switching workspace…" text="This will only take a moment" />;
}

function SupportConnectingOverlay() {
  return useSupportChat().isLoading && <WaitOverlay title="Connecting to Support..." />;
}

/** Everything that is tracked while the meeting is open belongs to it. */
function useAnalyticsMeetingId(meetingId: string | undefined): void {
  useEffect(() => mixpanelService.setMeetingId(meetingId ?? null), [meetingId]);
  useOnceGone(() => {
    // The next meeting's page may have taken over already.
    if (mixpanelService.getMeetingId() === meetingId) mixpanelService.setMeetingId(null);
  });
}

const loadEntryQuestion = () => import("./session/EntryQuestion");
const loadPresenterEngine = () => import("../sources/popover/MeetingPresenterEngine");

/** Everybody in a meeting sees this page, wherever they opened it. */
export default function MeetingRoomPage() {
  const { id: meetingId } = useParams();
  const { isGuest, isAuthenticated } = useMeetingIdentity();
  const { isLoading: isArriving } = useMeetingRoomAuth();
  const permissions = useMeetingPermissionsQuery(meetingId);
  const { canShowPanel } = usePresenterPanelAccess();

  const { setRole } = usePermissionSetters();
  useEffect(() => {
    if (isGuest) setRole("viewer");
  }, [isGuest, setRole]);
  // So that the result is there when a protected stream starts.
  useEffect(() => void detectHardwareDrm(), []);
  // Stream toasts are irrelevant on the sign-in page and to the next user.
  useEffect(() => toast.dismissNews, []);
  useAnalyticsMeetingId(meetingId);
  useServerTimeSync();
  useApplyWorkspaceSecurityDefaults();
  useMissedRules(canShowPanel);
  useZoomCollaborateGuard();
  useAndroidLandscapeLock();
  const isResting = useRestWhileUnseen();
  const openMeetingId = isResting ? undefined : meetingId;
  useMeetingConnection(openMeetingId, enterMeeting);
  useEffect(() => (meetingId ? enterOnReturn(meetingId) : undefined), [meetingId]);
  useAnnounceInMeeting();
  useViewerStreamReporter(meetingId);
  useEffect(followOthersView, []);
  useEffect(notePresentedHere, []);
  useEffect(offerStopOnceLeft, []);
  useSignInAgain(permissions.isAuthError);

  const [hasStageStarted, setStageStarted] = useState(false);
  const needsEngine = useStartWait(hasStageStarted) && canShowPanel;
  const PresenterEngine = useOnDemand(loadPresenterEngine, needsEngine).loaded?.MeetingPresenterEngine;
  useKeepDetachedWindow(canShowPanel && !PresenterEngine ? meetingId : undefined);
  // At the same place in both trees: it outlives a moment in which the page has to load again.
  const presenterEngine = PresenterEngine && <PresenterEngine />;
  const isAdmitted = !isArriving && isAuthenticated && !permissions.isLoading && !permissions.isAuthError;
  useOnceGone(closeVisitAhead);
  const isAsked = useAtomValue(entryQuestionAtom) !== null;
  const EntryQuestion = useOnDemand(loadEntryQuestion, isAsked).loaded?.EntryQuestion;
  const visit = useMeetingVisit(isAdmitted && !isAsked ? openMeetingId : undefined);
  if (!visit) {
    return (
      <>
        {presenterEngine}
        <SessionLoading>
          {/* Without a view that loads, which keeps the entry page's loader up, and over the question. */}
          <StageLoading>{isAsked && EntryQuestion ? <EntryQuestion /> : undefined}</StageLoading>
        </SessionLoading>
      </>
    );
  }
  return (
    <>
      {presenterEngine}
      <MeetingRoom key={visit.meetingId} visit={visit} onStageStarted={setStageStarted} />
      <SupportConnectingOverlay />
      <WorkspaceSwitchingOverlay />
    </>
  );
}
