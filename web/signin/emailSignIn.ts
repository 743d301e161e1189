import { signOutSettled } from "../account/signingOut";
import { authActions } from "../account/useAuthActions";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { authApi } from "../api/authApi";
import { isMeetOnSafari } from "../api/requestPlatform";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { setSessionBearer } from "../platform/sessionBearer";
import type { SessionUser } from "../stores/identityState";
import { fetchNewUser } from "./fetchNewUser";
import { requestedReturnPath, takeRememberedReturnPath } from "./returnPath";

/** The connection of the address's domain; null when the address signs in with a code. */
export async function resolveSsoConnection(email: string): Promise<string | null> {
  try {
    const { method, connection } = await authApi.resolveSso({ email });
    return method === "sso" ? (connection ?? null) : null;
  } catch (error) {
    console.warn("[SSO] Domain lookup failed, falling back to the email code:", error);
    return null;
  }
}

export async function sendEmailCode(email: string): Promise<void> {
  mixpanelService.track(MixpanelEvent.MeetingRoomStartLogin, { type: "otp-start" });
  await authApi.sendOtp({ email, ...(getDesktopBridge() && { from: "desktop" as const }) });
}

export function welcomeUser(user: SessionUser): void {
  authActions.setUser(user);
  mixpanelService.track(MixpanelEvent.DesktopLoginSuccess, {
    userId: user.id,
    accountType: user.account_type,
  });
  mixpanelService.setUserPropertiesOnce({ hasUsedDesktop: true });
}

/** What the person reads when signing in went wrong after the code was accepted. */
export class SessionNotEstablishedError extends Error {
  override readonly name = "SessionNotEstablishedError";

  constructor() {
    super("Authentication succeeded but session could not be established. Please try again.");
  }
}

/** Signs in with the code from the mail and returns the page to go on to. */
export async function signInWithEmailCode(email: string, otp: string): Promise<string> {
  mixpanelService.track(MixpanelEvent.MeetingRoomStartLogin, { type: "otp-verify" });
  await signOutSettled();
  const { code } = await authApi.verifyOtp({ email, otp });
  const bridge = getDesktopBridge();
  if (bridge && code) {
    const { token } = await authApi.exchangeAuthCode(code, "desktop");
    if (token) await bridge.auth.syncToken(token);
  } else if (code && isMeetOnSafari()) {
    // Safari keeps the session's cookie from a framed page.
    const { token } = await authApi.exchangeAuthCode(code);
    if (!token) throw new SessionNotEstablishedError();
    setSessionBearer(token);
  }
  const user = await fetchNewUser();
  welcomeUser(user);
  const remembered = takeRememberedReturnPath();
  return (bridge ? undefined : requestedReturnPath()) ?? remembered;
}
