import { Presentation } from "lucide-react";
import { useEffect } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { StageNotice } from "../../ui/StageNotice";

export function EmptyView() {
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.MeetingRoomNoPublisher, { publisherRoomId: null });
  }, []);
  return (
    <StageNotice
      icon={<Presentation size={48} strokeWidth={1.25} />}
      title="No active presentations"
      body="Waiting for someone to start presenting"
    />
  );
}
