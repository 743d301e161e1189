import { Eye } from "lucide-react";
import { isJanusPublishingAtom, isStreamingLoadingAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { isGatewayAwaitedAtom } from "../../streaming/store/streamingState";
import { isNativePublishActiveAtom } from "../../streaming/streamingActions";
import { Badge } from "../../ui/Badge";

/** Whether viewers see the presentation now. */
export function LiveBadge() {
  const isAwaited = useAtomValue(isGatewayAwaitedAtom);
  // The engine notices only some seconds later that nobody receives what it sends.
  const isLive = useAtomValue(isJanusPublishingAtom) && !isAwaited;
  const isActive = useAtomValue(isNativePublishActiveAtom);
  const isLoading = useAtomValue(isStreamingLoadingAtom);
  if (isLive) {
    return (
      <Badge className="h-5 bg-live text-overline text-on-live uppercase">
        <Eye aria-hidden />
        Live
      </Badge>
    );
  }
  // The button tells of a start or stop, this of a gateway that was lost in the middle.
  return isActive && !isLoading ? (
    <Badge role="status" variant="warning" className="h-5 text-overline uppercase">
      Connecting
    </Badge>
  ) : null;
}
