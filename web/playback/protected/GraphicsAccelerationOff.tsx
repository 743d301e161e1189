import { useEffect } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { GraphicsAccelerationSteps } from "../../ui/GraphicsAccelerationSteps";
import { StageNotice } from "../../ui/StageNotice";
import { useCopyMeetingLink } from "../../ui/useCopyMeetingLink";
import { meetingIdOfPage } from "./meetingIdOfPage";

export function GraphicsAccelerationOff() {
  const { copied, copyMeetingLink } = useCopyMeetingLink();
  useEffect(() => {
    const meetingId = meetingIdOfPage();
    if (meetingId) mixpanelService.track(MixpanelEvent.MeetingRoomDrmHwAccelBlocked, { meetingId });
  }, []);
  return (
    <StageNotice
      title="Turn on graphics acceleration to watch"
      body="Your browser can't play this protected stream while graphics acceleration is turned off in Chrome."
      action={{
        label: copied ? "Copied!" : "Copy meeting link",
        onClick: () => void copyMeetingLink(),
      }}
    >
      <div className="mt-2">
        <GraphicsAccelerationSteps title="How to watch it" lastStep="Rejoin with the same meeting link." />
      </div>
    </StageNotice>
  );
}
