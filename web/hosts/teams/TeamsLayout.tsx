import { useEffect, useState } from "react";
import { Outlet, useNavigate } from "react-router";
import { withTimeout } from "../../../src/shared/withTimeout";
import { identifyVisitor } from "../../account/identifyVisitor";
import { mixpanelService } from "../../analytics/service";
import { AppRoute, hostMeetingPath } from "../../platform/routePaths";
import { initializeTeams, isStageUnknown, readTeamsContext } from "../../platform/teamsSdk";
import { OFFERED_MEETING, shareMeeting } from "./TeamsSidePanelPage";
import { teamsMeetingIdFromThread } from "./teamsMeetingId";
import { type TeamsUserContext, useTeamsUserContext } from "./teamsUserContext";

export interface TeamsOutletContext {
  /** Until then the participant is unknown, and the layout may still redirect. */
  isStarted: boolean;
}

const CONTEXT_TIMEOUT_MS = 8000;
const WELCOME_PATH = `/error?${new URLSearchParams({
  title: "Welcome",
  message:
    "Thank you for using Tessavon Quorvane! To get started, please create a meeting and open the app from the apps menu.",
})}`;

/** Returns the page for this frame; after an abort, nothing is shared and the result is meaningless. */
async function startTeamsFrame(
  setTeamsUserContext: (user: TeamsUserContext) => void,
  signal: AbortSignal,
): Promise<string> {
  await initializeTeams();
  const { frame, threadId, user } = await withTimeout(
    readTeamsContext(),
    CONTEXT_TIMEOUT_MS,
    "Teams context",
  );
  setTeamsUserContext({
    id: user?.id,
    userPrincipalName: user?.userPrincipalName || "unknown_user",
    displayName: user?.displayName,
  });
  if (user?.id) mixpanelService.setPlatformUserId(user.id);
  if (!threadId || (frame !== "sidePanel" && frame !== "meetingStage")) return WELCOME_PATH;

  const meetingId = teamsMeetingIdFromThread(threadId) ?? threadId;
  const meetingPath = hostMeetingPath("teams", meetingId);
  if (frame === "sidePanel" && !signal.aborted) {
    const outcome = (await isStageUnknown())
      ? { [OFFERED_MEETING]: meetingId }
      : await shareMeeting(meetingId);
    return `${AppRoute.TEAMS_SIDE_PANEL}?${new URLSearchParams(outcome)}`;
  }
  // A guest stays a guest after a reload, as on the meeting's page.
  const visitor = await identifyVisitor(signal);
  return visitor ? meetingPath : `${AppRoute.TEAMS_LOGIN}?redirect=${encodeURIComponent(meetingPath)}`;
}

export default function TeamsLayout() {
  const navigate = useNavigate();
  const { setTeamsUserContext } = useTeamsUserContext();
  const [isStarted, setIsStarted] = useState(false);

  useEffect(() => {
    // The popup's last page has no meeting, and does its own start-up.
    if (window.location.pathname.includes("/auth/callback")) return;
    const mounted = new AbortController();
    void startTeamsFrame(setTeamsUserContext, mounted.signal)
      .catch((error: unknown) => {
        console.error("[Teams] Initialization failed, redirecting to login:", error);
        return AppRoute.TEAMS_LOGIN;
      })
      .then(async (path) => {
        if (mounted.signal.aborted) return;
        await navigate(path, { replace: true });
        setIsStarted(true);
      });
    return () => mounted.abort();
  }, [navigate, setTeamsUserContext]);

  return <Outlet context={{ isStarted } satisfies TeamsOutletContext} />;
}
