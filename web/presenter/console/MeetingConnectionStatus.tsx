import { NO_CONNECTION_TEXT } from "../../api/errors";
import { useIsServiceLost } from "../../realtime/useIsServiceLost";
import { userAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { describeMeeting } from "../../streaming/store/meetingsShownIn";
import { clientNameOf, openMeetingsAtom, reachableMeetingsAtom } from "../../streaming/store/openMeetings";
import { accountHint, meetingHint } from "../../streaming/store/othersSee";
import { StatusDot } from "../../ui/StatusDot";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { hasSessionEndedAtom } from "./watchSession";

const LOOK = "inline-flex items-center gap-2 text-body-sm whitespace-nowrap";

/** Which meetings see what is presented, or would see it. */
export function MeetingConnectionStatus({ collapsed }: { collapsed: boolean }) {
  const [refusing] = useAtomValue(openMeetingsAtom);
  const reachable = useAtomValue(reachableMeetingsAtom);
  const [connected] = reachable;
  const isPublishing = useAtomValue(isPresentingAtom);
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
    const text = `${clientNameOf(refusing)}: you can't present yet. Ask an admin.`;
    return (
      <span role="status" title={text} className={LOOK}>
        <StatusDot tone="warning" />
        {collapsed ? "Can't present yet" : text}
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
        {isPublishing
          ? meetingHint(email)
          : `Open Zoom/Teams/Meet and connect to a meeting. ${accountHint(email)}`}
      </TooltipContent>
    </Tooltip>
  );
}
