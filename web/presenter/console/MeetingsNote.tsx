import { TriangleAlert } from "lucide-react";
import { Platform } from "../../platform/platform";
import { useAtomValue } from "../../stores/sharedStore";
import { describeMeeting } from "../../streaming/store/meetingsShownIn";
import { reachableMeetingsAtom } from "../../streaming/store/openMeetings";

/** Before a start: a meeting that is still open in a forgotten tab would see the next client's film. */
export function MeetingsNote() {
  const meetings = useAtomValue(reachableMeetingsAtom);
  const isSeveral = meetings.length > 1;
  // Zoom, Teams and Meet close with their call.
  if (!isSeveral && meetings[0]?.client !== Platform.WEB) return null;
  return (
    <p role="status" className="mb-2 flex gap-2 text-body-sm">
      {isSeveral && <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning" aria-hidden />}
      <span className="line-clamp-3 min-w-0 wrap-anywhere">
        {isSeveral && `${meetings.length} meetings will see it: `}
        {meetings.map(describeMeeting).join(", ")}
        {!isSeveral && " will see it"}
      </span>
    </p>
  );
}
