import { useEffect } from "react";
import { useLocation } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { useTeamsPlugin } from "../hosts/teams/useTeamsPlugin";
import { hostCapabilities, useDesktopShellDetector } from "../platform/platform";
import { NoInternetView } from "../ui/NoInternetView";
import { useInternetStatus } from "../ui/useInternetStatus";
import { loginWithProvider } from "./loginWithProvider";
import { MeetingRoomLoginView } from "./MeetingRoomLoginView";
import { ProviderSignInScreen } from "./ProviderSignInScreen";
import { rememberReturnPath } from "./returnPath";
import { signInType } from "./signInType";
import { useSignInCodes } from "./useSignInCodes";

async function startLogin(connection: string): Promise<void> {
  mixpanelService.track(MixpanelEvent.DesktopStartLogin, { type: signInType(connection) });
  await loginWithProvider(connection);
}

export default function LoginPage() {
  const { search } = useLocation();
  const inDesktopApp = useDesktopShellDetector();
  const { isOnline } = useInternetStatus();
  useSignInCodes();
  useTeamsPlugin();
  useEffect(() => rememberReturnPath(search), [search]);

  const isCutOff = inDesktopApp && !isOnline;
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
