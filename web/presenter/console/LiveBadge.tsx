import { Eye } from "lucide-react";
import { presentationAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { Badge } from "../../ui/Badge";

/** Whether viewers see the presentation now. */
export function LiveBadge() {
  const presentation = useAtomValue(presentationAtom);
  if (presentation.phase === "idle") return null;
  if (presentation.isReceived) {
    return (
      <Badge className="h-5 bg-live text-overline text-on-live uppercase">
        <Eye aria-hidden />
        Live
      </Badge>
    );
  }
  // The button shows a start or stop; this shows a gateway connection lost in between.
  return presentation.phase === "live" ? (
    <Badge role="status" variant="warning" className="h-5 text-overline uppercase">
      Connecting
    </Badge>
  ) : null;
}
