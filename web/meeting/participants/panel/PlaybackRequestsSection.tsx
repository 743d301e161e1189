import { Check, X } from "lucide-react";
import type {
  PlaybackControlDecision,
  PlaybackControlRequest,
} from "../../../realtime/events/playbackControl";
import { useAtomValue } from "../../../stores/sharedStore";
import { Avatar } from "../../../ui/Avatar";
import { IconButton } from "../../../ui/IconButton";
import { exceptSecondClick } from "../../../ui/repeatedClicks";
import { requestAgeText } from "../../controlRequests/playbackControlRequests";
import { pendingPlaybackRequestsAtom } from "../../controlRequests/playbackRequestStore";
import { PanelSection } from "./PanelSection";

export type DecidePlaybackRequest = (
  request: PlaybackControlRequest,
  decision: PlaybackControlDecision,
) => unknown;

export function PlaybackRequestsSection({ onDecide }: { onDecide: DecidePlaybackRequest }) {
  const requests = [...useAtomValue(pendingPlaybackRequestsAtom).values()];
  if (requests.length === 0) return null;
  return (
    <PanelSection title="Playback requests" count={requests.length}>
      {requests.map((request) => (
        <PlaybackRequestItem key={request.requestId} request={request} onDecide={onDecide} />
      ))}
    </PanelSection>
  );
}

function PlaybackRequestItem({
  request,
  onDecide,
}: {
  request: PlaybackControlRequest;
  onDecide: DecidePlaybackRequest;
}) {
  const { userId, userName, at } = request;
  return (
    <li className="flex min-h-[46px] items-center gap-3 px-1.5 py-1">
      <Avatar name={userName || "U"} colorKey={userId} />
      <div className="min-w-0 flex-1">
        <p translate="no" className="truncate font-medium" title={userName}>
          {userName}
        </p>
        <p className="truncate text-body-xs text-ink-muted">
          {`Participant \u00a0·\u00a0 ${requestAgeText(at)}`}
        </p>
      </div>
      <div className="flex gap-1">
        <IconButton
          label={`Allow ${userName} to use playback`}
          className="text-success"
          onClick={exceptSecondClick(() => onDecide(request, "allow"))}
        >
          <Check size={16} />
        </IconButton>
        <IconButton
          label={`Decline ${userName}`}
          onClick={exceptSecondClick(() => onDecide(request, "decline"))}
        >
          <X size={16} />
        </IconButton>
      </div>
    </li>
  );
}
