import { isPublishingAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { firstConnectedPlatformAtom, meetingWithRolesAtom } from "../../streaming/store/streamingState";
import { StatusDot } from "../../ui/StatusDot";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { connectionHint } from "./connectionHint";

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const LOOK = "inline-flex items-center gap-2 text-body-sm whitespace-nowrap";

export function MeetingConnectionStatus({ collapsed }: { collapsed: boolean }) {
  const connected = useAtomValue(firstConnectedPlatformAtom);
  const isPublishing = useAtomValue(isPublishingAtom);
  const meetings = useAtomValue(meetingWithRolesAtom);

  if (connected) {
    return (
      <span role="status" className={LOOK}>
        <StatusDot tone="success" />
        {collapsed ? "Connected" : `Connected to ${capitalised(connected.platform)}`}
      </span>
    );
  }
  return (
    <Tooltip>
      <TooltipTrigger className={`${LOOK} cursor-default rounded-md text-ink-muted`}>
        <StatusDot />
        {collapsed ? "Not connected" : "Not connected to a meeting"}
      </TooltipTrigger>
      <TooltipContent side="bottom">{connectionHint(isPublishing, meetings)}</TooltipContent>
    </Tooltip>
  );
}
