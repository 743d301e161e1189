import { useEffect } from "react";
import { useSearchParams } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { detectPlatform, IN_MEETING_PLATFORMS, useDesktopShellDetector } from "../platform/platform";
import { NoInternetView } from "../ui/NoInternetView";
import { useInternetStatus } from "../ui/useInternetStatus";
import { loginWithProvider } from "./loginWithProvider";
import { MeetingRoomLoginView } from "./MeetingRoomLoginView";
import { ProviderSignInScreen } from "./ProviderSignInScreen";
import { rememberReturnPath } from "./returnPath";
import { signInType } from "./signInType";
import { useExistingSession } from "./useExistingSession";
import { useSignInCodes } from "./useSignInCodes";

async function startLogin(connection: string): Promise<void> {
  mixpanelService.track(MixpanelEvent.DesktopStartLogin, { type: signInType(connection) });
  await loginWithProvider(connection);
}

export default function LoginPage() {
  const [query] = useSearchParams();
  const target = query.get("redirectUrl") ?? query.get("redirect");
  const inDesktopApp = useDesktopShellDetector();
  const { isOnline } = useInternetStatus();
  useExistingSession();
  useSignInCodes();
  useEffect(() => rememberReturnPath(target), [target]);

  if (inDesktopApp && !isOnline) return <NoInternetView onRetry={() => window.location.reload()} />;
  if (IN_MEETING_PLATFORMS.has(detectPlatform())) return <MeetingRoomLoginView onLogin={startLogin} />;
  return <ProviderSignInScreen onLogin={startLogin} />;
}
