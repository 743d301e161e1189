import { useEffect, useEffectEvent, useState } from "react";
import { useNavigate } from "react-router";
import { signOutSettled } from "../../account/signingOut";
import { authActions } from "../../account/useAuthActions";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { apiErrorStatus } from "../../api/errors";
import { isSafari, Platform } from "../../platform/platform";
import { setSessionBearer } from "../../platform/sessionBearer";
import { userAtom } from "../../stores/identityState";
import { useAtomGetter } from "../../stores/sharedStore";
import { fetchNewUser } from "../fetchNewUser";
import { meetSignInUrl } from "../loginWithProvider";
import { MeetingRoomLoginView } from "../MeetingRoomLoginView";
import { requestedReturnPath } from "../returnPath";
import { showSignInFailed } from "../showSignInFailed";
import { SafariPopupBlockedDialog } from "./SafariPopupBlockedDialog";

/** Returns whether somebody is signed in. The session is kept as a bearer: the frame may get no cookies. */
async function redeemCode(code: string): Promise<boolean> {
  await signOutSettled();
  try {
    const { token } = await authApi.exchangeAuthCode(code);
    if (token) setSessionBearer(token);
  } catch (error) {
    console.error("[Meet auth] exchangeAuthCode failed", { status: apiErrorStatus(error) });
    return false;
  }
  try {
    authActions.setUser(await fetchNewUser());
    return true;
  } catch {
    console.error("[Meet auth] token exchanged but /users/me never returned a user");
    return false;
  }
}

export default function MeetLoginPage() {
  const navigate = useNavigate();
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [isPopupBlocked, setIsPopupBlocked] = useState(false);

  const finish = async () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { platform: Platform.GOOGLE_MEET });
    mixpanelService.setUserPropertiesOnce({ hasUsedGoogleMeet: true });
    await navigate(requestedReturnPath() ?? "/", { replace: true });
  };

  const onMessage = useEffectEvent(async ({ origin, data }: MessageEvent, signal: AbortSignal) => {
    if (origin !== window.location.origin || data?.type !== "AUTH_SUCCESS") return;
    if (!data.code || typeof data.code !== "string") return;
    setIsSubmitting(true);
    const isSignedIn = await redeemCode(data.code);
    if (signal.aborted) return;
    if (isSignedIn) await finish();
    else showSignInFailed();
    setIsSubmitting(false);
  });

  useEffect(() => {
    const mounted = new AbortController();
    const { signal } = mounted;
    window.addEventListener("message", (event) => void onMessage(event, signal), { signal });
    return () => mounted.abort();
  }, []);

  const getUser = useAtomGetter(userAtom);
  const login = async (connection: string) => {
    if (getUser()) return finish();
    const tab = window.open(meetSignInUrl(connection), "_blank");
    setIsPopupBlocked(isSafari() && (!tab || tab.closed));
  };

  return (
    <>
      <MeetingRoomLoginView onLogin={login} isSubmitting={isSubmitting} />
      {isPopupBlocked && <SafariPopupBlockedDialog onClose={() => setIsPopupBlocked(false)} />}
    </>
  );
}
