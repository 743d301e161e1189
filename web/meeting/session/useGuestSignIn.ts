import { useCallback } from "react";
import { useNavigate } from "react-router";
import { signInIntent } from "../../account/signInIntent";
import { authActions } from "../../account/useAuthActions";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { meetingApi } from "../../api/meetingApi";
import { resetPlaybackAuth } from "../../api/playbackAuth";
import { detectPlatform } from "../../platform/platform";
import { buildLoginRedirectUrl } from "../../platform/routePaths";
import { setSessionBearer } from "../../platform/sessionBearer";
import { disconnectWebSocket } from "../../realtime/socket";
import { participantsStore } from "../participants/participantsState";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";

/** Ends the guest's visit and asks for an account, with the way back to this meeting. */
export function useGuestSignIn() {
  const navigate = useNavigate();
  return useCallback(async () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomGuestSignInClick);
    signInIntent.note();
    const loginPage = buildLoginRedirectUrl(detectPlatform(), window.location);
    // The bearer is all that says which guest leaves: it goes once the service has been told.
    await meetingApi.disconnect().catch((error: unknown) => {
      console.warn("[guest] video room disconnect failed", error);
    });
    await authApi.clearGuestSession().catch((error: unknown) => {
      console.warn("[guest] failed to clear guest session", error);
    });
    setSessionBearer(null);
    resetPlaybackAuth();
    authActions.clearGuest();
    disconnectWebSocket();
    meetingRoomStreams.clearMeetingRoomStreams();
    participantsStore.clearParticipants();
    void navigate(loginPage, { replace: true });
  }, [navigate]);
}
