import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { settleUnsentSignOut } from "../../account/endServiceSession";
import { signOutSettled } from "../../account/signingOut";
import { authActions } from "../../account/useAuthActions";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { apiErrorCode } from "../../api/errors";
import { useZoomCollaborationContext } from "../../hosts/zoom/useZoomCollaborationContext";
import { needsCollaborateMode, zoomMeetingIdAtom, zoomUserContextAtom } from "../../hosts/zoom/zoomState";
import { getDeviceType, isHandheld, Platform } from "../../platform/platform";
import { AppRoute, hostMeetingPath } from "../../platform/routePaths";
import {
  getZoomAppContext,
  onZoomEvent,
  openZoomUrl,
  type ZoomEvents,
  zoomAuthorize,
} from "../../platform/zoomSdk";
import { currentIdentityAtom } from "../../stores/identityState";
import { sharedStore, useAtomGetter, useAtomValue } from "../../stores/sharedStore";
import { LoadingView } from "../../ui/LoadingView";
import { fetchNewUser } from "../fetchNewUser";
import { signInPath } from "../loginWithProvider";
import { MeetingRoomLoginView } from "../MeetingRoomLoginView";
import { showSignInFailed } from "../showSignInFailed";
import { decideAuthorization, newZoomAttempt, type ZoomAttempt } from "./zoomAuthorization";

const platform = Platform.ZOOM;

function participantFacts() {
  const user = sharedStore.get(zoomUserContextAtom);
  return { platform, platformUserId: user?.participantUUID, platformUserName: user?.screenName };
}

function trackFailure(reason: unknown, facts: { type?: "zoom"; code?: string } = {}): void {
  const { message, name } = reason instanceof Error ? reason : new Error(String(reason));
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginFailure, {
    error: { message, name, ...facts, ...participantFacts() },
  });
}

/** Zoom reloads the app afterwards, and the layout picks the sign-in up. */
async function loginInBrowser(connection: string): Promise<void> {
  try {
    await settleUnsentSignOut();
    const { context } = await getZoomAppContext();
    const { state, challenge } = await authApi.generateAuthSession(connection, context);
    await openZoomUrl({
      url: window.location.origin + signInPath({ connection, from: "zoom", state, challenge }),
    });
  } catch (error) {
    console.error("[ZoomLogin] Login failed:", error);
    trackFailure(error);
    throw error;
  }
}

/** "Continue with Zoom": the client asks for consent, and hands over a code for the service. */
function useZoomAuthorization() {
  const pending = useRef<ZoomAttempt | null>(null);
  const [isBusy, setIsBusy] = useState(true);
  const [isScopeMissing, setIsScopeMissing] = useState(false);
  const getMeetingId = useAtomGetter(zoomMeetingIdAtom);

  const onAuthorized = useEffectEvent(async (event: ZoomEvents["onAuthorized"], signal: AbortSignal) => {
    const decision = decideAuthorization(event, pending.current);
    if (decision.kind === "cancelled") {
      pending.current = null;
      setIsBusy(false);
      mixpanelService.track(MixpanelEvent.MeetingRoomCancelLogin, { type: "zoom", ...participantFacts() });
    } else if (decision.kind === "unrequested") {
      console.warn("[ZoomLogin] onAuthorized fired without a pending PKCE round-trip; ignoring");
      const error = new Error("onAuthorized without pending zoomAuthorize");
      trackFailure(Object.assign(error, { name: "ZoomNoPendingAuthorize" }), { type: "zoom" });
    }
    if (decision.kind !== "granted") return;
    pending.current = null;
    try {
      await signOutSettled();
      await authApi.zoomAuthorizationExchange({ code: decision.code, codeVerifier: decision.codeVerifier });
      const user = await fetchNewUser();
      if (signal.aborted) return;
      authActions.setUser(user);
      const success = { platform, type: "zoom", meetingId: getMeetingId() };
      mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, success);
    } catch (error) {
      console.error("[ZoomLogin] zoom-exchange after authorize failed:", error);
      const code = apiErrorCode(error);
      if (code === "ZOOM_SCOPE_MISSING") setIsScopeMissing(true);
      trackFailure(error, { type: "zoom", code });
      if (!signal.aborted) showSignInFailed(error);
    }
    setIsBusy(false);
  });

  useEffect(() => {
    const mounted = new AbortController();
    onZoomEvent("onAuthorized", (event) => void onAuthorized(event, mounted.signal), mounted.signal)
      .catch((error: unknown) => console.error("[ZoomLogin] failed to register onAuthorized handler:", error))
      .finally(() => setIsBusy(false));
    return () => mounted.abort();
  }, []);

  const authorize = async (status: string) => {
    mixpanelService.track(MixpanelEvent.MeetingRoomZoomUserAuthorize, { platform, status });
    const attempt = newZoomAttempt();
    pending.current = attempt;
    setIsBusy(true);
    try {
      await zoomAuthorize({ state: attempt.state, codeChallenge: attempt.codeVerifier });
    } catch (error) {
      console.error("[ZoomLogin] zoomAuthorize failed:", error);
      pending.current = null;
      setIsBusy(false);
      trackFailure(error, { type: "zoom" });
      showSignInFailed(error);
    }
  };

  return { authorize, isBusy, isScopeMissing };
}

export default function ZoomLoginPage() {
  const navigate = useNavigate();
  const zoomUser = useAtomValue(zoomUserContextAtom);
  const meetingId = useAtomValue(zoomMeetingIdAtom);
  const isKnown = useAtomValue(currentIdentityAtom) !== null;
  const { authorize, isBusy, isScopeMissing } = useZoomAuthorization();

  useEffect(() => {
    if (!isKnown || !meetingId) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { meetingId, platform });
    mixpanelService.setUserPropertiesOnce({ hasUsedMeetingRoom: true });
    void navigate(hostMeetingPath("zoom", meetingId), { replace: true });
  }, [isKnown, meetingId, navigate]);

  useZoomCollaborationContext({
    skipInitialCheck: true,
    onContextCheck(inCollaborate) {
      const facts = { platform, device: getDeviceType() };
      if (!inCollaborate) {
        mixpanelService.track(MixpanelEvent.MeetingRoomStopCollaborateMode, facts);
        if (needsCollaborateMode()) void navigate(AppRoute.ZOOM_WAITING_ROOM, { replace: true });
      } else if (isKnown && isHandheld()) {
        mixpanelService.track(MixpanelEvent.MeetingRoomStartCollaborateMode, facts);
      }
    },
  });

  if (isBusy || (isKnown && meetingId)) return <LoadingView />;
  return (
    <MeetingRoomLoginView
      onLogin={loginInBrowser}
      onZoomLogin={(status) => void authorize(status)}
      platformUserInfo={zoomUser ? { id: zoomUser.participantUUID, name: zoomUser.screenName } : undefined}
      zoomUserStatus={zoomUser?.status}
      hideZoomLogin={isScopeMissing}
    />
  );
}
