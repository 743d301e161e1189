import { Eye } from "lucide-react";
import { isJanusPublishingAtom, isStreamingLoadingAtom } from "../../stores/activityState";
import { presentationAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { isGatewayAwaitedAtom } from "../../streaming/store/streamingState";
import { Badge } from "../../ui/Badge";

/** Whether viewers see the presentation now. */
export function LiveBadge() {
  const isAwaited = useAtomValue(isGatewayAwaitedAtom);
  // The engine takes some seconds to notice that its stream is no longer received.
  const isEngineLive = useAtomValue(isJanusPublishingAtom) && !isAwaited;
  const isActive = useAtomValue(isNativePublishActiveAtom);
  const isLoading = useAtomValue(isStreamingLoadingAtom);
  const presentation = useAtomValue(presentationAtom);
  const isLive = presentation.phase !== "idle" && presentation.isSeen;
  if (isActive ? isEngineLive : isLive) {
    return (
      <Badge className="h-5 bg-live text-overline text-on-live uppercase">
        <Eye aria-hidden />
        Live
      </Badge>
    );
  }
  // The button shows a start or stop; this shows a gateway connection lost in between.
  return isActive && !isLoading ? (
    <Badge role="status" variant="warning" className="h-5 text-overline uppercase">
      Connecting
    </Badge>
  ) : null;
}
