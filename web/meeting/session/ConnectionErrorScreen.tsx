import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { FullScreenMessageView } from "../../ui/FullScreenMessageView";

export function ConnectionErrorScreen() {
  const reload = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomConnectionErrorReload);
    window.location.reload();
  };
  return (
    <FullScreenMessageView
      title="Connection Error"
      description="Failed to connect to video room"
      action={{ label: "Reload Page", onClick: reload }}
    />
  );
}
