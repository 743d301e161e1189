import { useEffect, useState } from "react";
import { Outlet, useNavigate } from "react-router";
import { withTimeout } from "../../../src/shared/withTimeout";
import { identifyVisitor } from "../../account/identifyVisitor";
import { mixpanelService } from "../../analytics/service";
import { AppRoute, hostMeetingPath } from "../../platform/routePaths";
import { initializeTeams, readTeamsContext, shareToStage } from "../../platform/teamsSdk";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { sharedStore } from "../../stores/sharedStore";
import { SHARE_REFUSED } from "./TeamsSidePanelPage";
import { teamsMeetingIdFromThread } from "./teamsMeetingId";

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
async function startTeamsFrame(signal: AbortSignal): Promise<string> {
  await initializeTeams();
  const { frame, threadId, user } = await withTimeout(
    readTeamsContext(),
    CONTEXT_TIMEOUT_MS,
    "Teams context",
  );
  sharedStore.set(hostMeetingUserAtom, { id: user?.id, name: user?.userPrincipalName || "unknown_user" });
  if (user?.id) mixpanelService.setPlatformUserId(user.id);
  if (!threadId || (frame !== "sidePanel" && frame !== "meetingStage")) return WELCOME_PATH;

  const meetingPath = hostMeetingPath("teams", teamsMeetingIdFromThread(threadId) ?? threadId);
  if (frame === "sidePanel" && !signal.aborted) {
    try {
      await shareToStage(`${window.location.protocol}//${window.location.hostname}${meetingPath}`);
      return AppRoute.TEAMS_SIDE_PANEL;
    } catch (error) {
      console.error("[Error/PluginProvider] Fail to shareAppContentToStage", error);
      return `${AppRoute.TEAMS_SIDE_PANEL}?${SHARE_REFUSED}`;
    }
  }
  // A guest stays a guest after a reload, as on the meeting's page.
  const visitor = await identifyVisitor(signal);
  return visitor ? meetingPath : `${AppRoute.TEAMS_LOGIN}?redirect=${encodeURIComponent(meetingPath)}`;
}

export default function TeamsLayout() {
  const navigate = useNavigate();
  const [isStarted, setIsStarted] = useState(false);

  useEffect(() => {
    // The popup's last page has no meeting, and does its own start-up.
    if (window.location.pathname.includes("/auth/callback")) return;
    const mounted = new AbortController();
    void startTeamsFrame(mounted.signal)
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
  }, [navigate]);

  return <Outlet context={{ isStarted } satisfies TeamsOutletContext} />;
}
