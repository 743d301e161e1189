import { userAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { openMeetingsAtom } from "../../streaming/store/meetingsShownIn";
import {
  firstConnectedPlatformAtom,
  type MeetingsWithRoles,
  meetingWithRolesAtom,
} from "../../streaming/store/streamingState";
import { StatusDot } from "../../ui/StatusDot";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { accountHint, meetingHint } from "./useUnseenNotice";

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const LOOK = "inline-flex items-center gap-2 text-body-sm whitespace-nowrap";

/** What a presenter without a meeting can do about it. */
function connectionHint(isPublishing: boolean, meetings: MeetingsWithRoles | null, email?: string): string {
  if (!isPublishing) return `Open Zoom/Teams/Meet and connect to a meeting: ${accountHint(email)}`;
  if (!meetings || meetings.length === 0) return meetingHint(email);
  const mayStream = meetings.some(({ permissionRole }) => permissionRole && permissionRole !== "viewer");
  return mayStream
    ? "Open a conferencing app to connect"
    : "You do not have permission to stream in any active meetings";
}

export function MeetingConnectionStatus({ collapsed }: { collapsed: boolean }) {
  const connected = useAtomValue(firstConnectedPlatformAtom);
  const open = useAtomValue(openMeetingsAtom);
  const isPublishing = useAtomValue(isPresentingAtom);
  const meetings = useAtomValue(meetingWithRolesAtom);
  const email = useAtomValue(userAtom)?.email;

  if (open.size > 1) {
    return (
      <Tooltip>
        <TooltipTrigger className={`${LOOK} cursor-default rounded-md`}>
          <StatusDot tone="warning" />
          {collapsed ? `${open.size} meetings` : `Connected to ${open.size} meetings`}
        </TooltipTrigger>
        <TooltipContent side="bottom">
          All of them see what you present: {[...open.values()].join(", ")}
        </TooltipContent>
      </Tooltip>
    );
  }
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
      <TooltipContent side="bottom">{connectionHint(isPublishing, meetings, email)}</TooltipContent>
    </Tooltip>
  );
}
