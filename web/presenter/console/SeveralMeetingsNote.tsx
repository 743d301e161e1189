import { TriangleAlert } from "lucide-react";
import { useAtomValue } from "../../stores/sharedStore";
import { describeMeeting } from "../../streaming/store/meetingsShownIn";
import { reachableMeetingsAtom } from "../../streaming/store/openMeetings";

/** Before a start: a meeting that is still open in a forgotten tab would see the next client's film. */
export function SeveralMeetingsNote() {
  const meetings = useAtomValue(reachableMeetingsAtom);
  if (meetings.length < 2) return null;
  return (
    <p role="status" className="mb-2 flex gap-2 text-body-sm">
      <TriangleAlert size={16} className="mt-0.5 shrink-0 text-warning" aria-hidden />
      <span className="line-clamp-3 min-w-0 wrap-anywhere">
        {meetings.length} meetings will see it: {meetings.map(describeMeeting).join(", ")}
      </span>
    </p>
  );
}
