import { useEffect } from "react";
import { useLocation } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { useTeamsPlugin } from "../hosts/teams/useTeamsPlugin";
import { useZoomPlugin } from "../hosts/zoom/useZoomPlugin";
import { detectPlatform, hostCapabilities, Platform, useDesktopShellDetector } from "../platform/platform";
import { NoInternetView } from "../ui/NoInternetView";
import { useInternetStatus } from "../ui/useInternetStatus";
import { loginWithProvider } from "./loginWithProvider";
import { MeetingRoomLoginView } from "./MeetingRoomLoginView";
import { ProviderSignInScreen } from "./ProviderSignInScreen";
import { rememberReturnPath } from "./returnPath";
import { signInType } from "./signInType";
import { useSignInCodes } from "./useSignInCodes";

export default function LoginPage() {
  const { search } = useLocation();
  const isDesktopShell = useDesktopShellDetector();
  const { isZoomPlugin } = useZoomPlugin();
  const { isOnline } = useInternetStatus();
  useSignInCodes();
  useTeamsPlugin();
  useEffect(() => rememberReturnPath(search), [search]);

  const startLogin = async (provider: string) => {
    mixpanelService.track(MixpanelEvent.DesktopStartLogin, { type: signInType(provider) });
    const isGoogleMeetPlugin = detectPlatform() === Platform.GOOGLE_MEET;
    await loginWithProvider({ isZoomPlugin, isDesktopShell, isGoogleMeetPlugin, provider });
  };
  const isCutOff = isDesktopShell && !isOnline;
  const SignIn = hostCapabilities().isMeetingClient ? MeetingRoomLoginView : ProviderSignInScreen;
  return (
    <>
      {/* It stays, with the code that somebody is entering: the network may be back in a moment. */}
      <div inert={isCutOff}>
        <SignIn onLogin={startLogin} />
      </div>
      {isCutOff && <NoInternetView onRetry={() => window.location.reload()} />}
    </>
  );
}
