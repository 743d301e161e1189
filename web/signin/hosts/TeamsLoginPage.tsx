import { useState } from "react";
import { useNavigate, useOutletContext } from "react-router";
import { signOutSettled } from "../../account/signingOut";
import { authActions } from "../../account/useAuthActions";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { apiErrorStatus } from "../../api/errors";
import type { TeamsOutletContext } from "../../hosts/teams/TeamsLayout";
import { teamsUserContextAtom } from "../../hosts/teams/teamsUserContext";
import { Platform } from "../../platform/platform";
import {
  authenticateInPopup,
  getTeamsSsoToken,
  initializeTeams,
  isTeamsCancellation,
} from "../../platform/teamsSdk";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { currentIdentityAtom } from "../../stores/identityState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { LoadingView } from "../../ui/LoadingView";
import { fetchNewUser } from "../fetchNewUser";
import { signInPath } from "../loginWithProvider";
import { MeetingRoomLoginView } from "../MeetingRoomLoginView";
import { requestedReturnPath } from "../returnPath";
import { showSignInFailed } from "../showSignInFailed";

const platform = Platform.TEAMS;

/** Returns whether somebody is signed in. A closed popup is no failure. */
async function loginInPopup(connection: string): Promise<boolean> {
  if (sharedStore.get(currentIdentityAtom)) {
    mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { platform });
    mixpanelService.setUserPropertiesOnce({ hasUsedMeetingRoom: true });
    return true;
  }
  try {
    await initializeTeams();
    const code = await authenticateInPopup(signInPath({ connection, from: "teams" }));
    if (!code) throw new Error("Failed to login in Teams");
    await signOutSettled();
    await authApi.teamsExchangeCode(code);
    authActions.setUser(await fetchNewUser());
    return true;
  } catch (error) {
    if (isTeamsCancellation(error)) return false;
    mixpanelService.track(MixpanelEvent.MeetingRoomLoginFailure, {
      platform,
      error: error instanceof Error ? error.message : String(error),
      // Not the sign-in address, which is mostly that of their mail.
      platformUserName: sharedStore.get(teamsUserContextAtom)?.displayName,
      errorCode: apiErrorStatus(error) ?? null,
    });
    throw error;
  }
}

async function loginWithTeamsAccount(): Promise<boolean> {
  try {
    const token = await getTeamsSsoToken();
    await signOutSettled();
    await authApi.teamsSsoExchange(token);
    authActions.setUser(await fetchNewUser());
    mixpanelService.track(MixpanelEvent.TeamsSsoSuccess);
    return true;
  } catch (error) {
    console.error("[Teams SSO] SSO failed from login page:", error);
    mixpanelService.track(MixpanelEvent.TeamsSsoFallback);
    if (!isTeamsCancellation(error)) showSignInFailed(error);
    return false;
  }
}

export default function TeamsLoginPage() {
  const navigate = useNavigate();
  const { isStarted } = useOutletContext<TeamsOutletContext>();
  const { id, name } = useAtomValue(hostMeetingUserAtom) ?? {};
  const [isSubmitting, setIsSubmitting] = useState(false);

  const submit = async (login: Promise<boolean>) => {
    setIsSubmitting(true);
    try {
      if (await login) await navigate(requestedReturnPath() ?? "/", { replace: true });
    } finally {
      setIsSubmitting(false);
    }
  };

  if (!isStarted) return <LoadingView />;
  return (
    <MeetingRoomLoginView
      onLogin={(connection) => submit(loginInPopup(connection))}
      onTeamsSso={() => void submit(loginWithTeamsAccount())}
      isSubmitting={isSubmitting}
      platformUserInfo={id && name ? { id, name } : undefined}
    />
  );
}
