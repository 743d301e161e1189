import { useState } from "react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { Platform } from "../platform/platform";
import { currentIdentityAtom } from "../stores/identityState";
import { useAtomGetter } from "../stores/sharedStore";
import { loginToMeeting } from "./loginWithProvider";
import { MeetingRoomLoginView } from "./MeetingRoomLoginView";
import { requestedReturnPath } from "./returnPath";

export default function WebMeetingLoginPage() {
  const navigate = useNavigate();
  const [isSubmitting, setIsSubmitting] = useState(false);
  const getIdentity = useAtomGetter(currentIdentityAtom);

  const login = async (connection: string) => {
    const target = requestedReturnPath() ?? "/";
    if (getIdentity()) {
      mixpanelService.track(MixpanelEvent.MeetingRoomLoginSuccess, { platform: Platform.WEB });
      mixpanelService.setUserPropertiesOnce({ hasUsedWeb: true });
      await navigate(target, { replace: true });
      return;
    }
    setIsSubmitting(true);
    setIsSubmitting(await loginToMeeting(connection, target));
  };

  return <MeetingRoomLoginView onLogin={login} isSubmitting={isSubmitting} />;
}
