import { NO_CONNECTION_TEXT } from "../../api/errors";
import { useIsServiceLost } from "../../realtime/useIsServiceLost";
import { userAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { isPublishingAtom } from "../../streaming/store/liveState";
import { describeMeeting } from "../../streaming/store/meetingsShownIn";
import {
  clientNameOf,
  firstConnectedPlatformAtom,
  noMeetingReasonAtom,
  reachableMeetingsAtom,
} from "../../streaming/store/openMeetings";
import { accountHint, meetingHint } from "../../streaming/store/othersSee";
import { StatusDot } from "../../ui/StatusDot";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "../../ui/Tooltip";
import { hasSessionEndedAtom } from "./watchSession";

const LOOK = "inline-flex items-center gap-2 text-body-sm whitespace-nowrap";

/** Which meetings see what is presented, or would see it. */
export function MeetingConnectionStatus({ collapsed }: { collapsed: boolean }) {
  const refusing = useAtomValue(firstConnectedPlatformAtom);
  const reachable = useAtomValue(reachableMeetingsAtom);
  const [connected] = reachable;
  const isPublishing = useAtomValue(isPublishingAtom);
  const noMeetingReason = useAtomValue(noMeetingReasonAtom);
  const email = useAtomValue(userAtom)?.email;
  const isServiceLost = useIsServiceLost();
  const hasSessionEnded = useAtomValue(hasSessionEndedAtom);

  // Without the service, the console knows of no meeting.
  if (isServiceLost) {
    const text = hasSessionEnded ? "Signed out" : NO_CONNECTION_TEXT;
    return (
      <span role="status" title={text} className={`${LOOK} min-w-0`}>
        <StatusDot tone="warning" />
        <span className="truncate">{collapsed && !hasSessionEnded ? "No connection" : text}</span>
      </span>
    );
  }
  if (reachable.length > 1) {
    return (
      <Tooltip>
        <TooltipTrigger className={`${LOOK} cursor-default rounded-md`}>
          <StatusDot tone="warning" />
          {collapsed ? `${reachable.length} meetings` : `Connected to ${reachable.length} meetings`}
        </TooltipTrigger>
        <TooltipContent side="bottom">
          All of them see what you present: {reachable.map(describeMeeting).join(", ")}
        </TooltipContent>
      </Tooltip>
    );
  }
  if (connected) {
    return (
      <span role="status" className={LOOK}>
        <StatusDot tone="success" />
        {collapsed ? "Connected" : `Connected to ${clientNameOf(connected)}`}
      </span>
    );
  }
  if (refusing) {
    const client = clientNameOf({ client: refusing.platform });
    return (
      <span
        role="status"
        title={`${client}: you can't present yet. Ask an admin.`}
        className={`${LOOK} min-w-0`}
      >
        <StatusDot tone="warning" />
        <span className="truncate">
          {collapsed ? "Can't present yet" : `Connected to ${client}. You can't present yet`}
        </span>
      </span>
    );
  }
  return (
    <Tooltip>
      <TooltipTrigger className={`${LOOK} cursor-default rounded-md text-ink-muted`}>
        <StatusDot />
        {collapsed ? "Not connected" : "Not connected to a meeting"}
      </TooltipTrigger>
      <TooltipContent side="bottom">
        <TooltipTitle>
          {isPublishing ? noMeetingReason : "Open Zoom/Teams/Meet and connect to a meeting"}
        </TooltipTitle>
        <TooltipDescription>{isPublishing ? meetingHint(email) : accountHint(email)}</TooltipDescription>
      </TooltipContent>
    </Tooltip>
  );
}
