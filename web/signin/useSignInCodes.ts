import { useEffect } from "react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { authApi } from "../api/authApi";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { getOperatingSystem } from "../platform/platform";
import { welcomeUser } from "./emailSignIn";
import { exchangeOAuthCodeOnce, isNewOAuthCode } from "./exchangeOAuthCode";
import { fetchNewUser } from "./fetchNewUser";
import { takeRememberedReturnPath } from "./returnPath";
import { showSignInFailed } from "./showSignInFailed";

/** Returns whether the code signed somebody in. */
async function signInWithCode(code: string): Promise<boolean> {
  const outcome = await exchangeOAuthCodeOnce(code, {
    exchange: (one) => authApi.exchangeAuthCode(one, "desktop"),
    getMe: fetchNewUser,
  });
  if (outcome.status === "failed") {
    console.error("[API] Error logging in:", outcome.error);
    mixpanelService.track(MixpanelEvent.DesktopLoginFailure, { httpCode: outcome.httpCode });
    // The browser says "connected", and its code works only once.
    showSignInFailed(outcome.error);
    return false;
  }
  if (outcome.token) await getDesktopBridge()?.auth.syncToken(outcome.token);
  welcomeUser(outcome.user);
  return true;
}

/** In the desktop app, sign-in ends in the system browser, which sends its code back through the app. */
export function useSignInCodes(): void {
  const navigate = useNavigate();
  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge) return;
    const stop = bridge.onOAuthSuccess((code) => {
      if (!isNewOAuthCode(code)) return;
      signInWithCode(code).then(
        (signedIn) => signedIn && navigate(takeRememberedReturnPath()),
        (error: unknown) => console.error("[API] Error logging in:", error),
      );
    });
    if (getOperatingSystem() === "Windows") {
      bridge.auth.startWatchingAuthToken().catch((error: unknown) => {
        console.warn("[login] The sign-in file cannot be watched:", error);
      });
    }
    return stop;
  }, [navigate]);
}
