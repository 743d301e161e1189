import { Send } from "lucide-react";
import { memo, useState } from "react";
import { isZoomHostAtom } from "../../../hosts/zoom/zoomState";
import { useAtomValue } from "../../../stores/sharedStore";
import { Avatar } from "../../../ui/Avatar";
import { Badge } from "../../../ui/Badge";
import { IconButton } from "../../../ui/IconButton";
import { inviteAwaitingParticipant } from "./zoomInvitations";

interface AwaitingParticipantItemProps {
  id: string;
  name: string;
  isGuest: boolean;
}

/** Somebody who is in the host meeting, but not here yet. */
export const AwaitingParticipantItem = memo(function AwaitingParticipantItem({
  id,
  name,
  isGuest,
}: AwaitingParticipantItemProps) {
  const isZoomHost = useAtomValue(isZoomHostAtom);
  const [isInviting, setIsInviting] = useState(false);
  const invite = () => {
    setIsInviting(true);
    void inviteAwaitingParticipant(id).then(() => setIsInviting(false));
  };

  return (
    <li className="flex min-h-[46px] items-center gap-3 px-1.5 py-1">
      <Avatar name={name} colorKey={id} />
      <span translate="no" className="min-w-0 flex-1 truncate font-medium">
        {name}
      </span>
      <Badge variant="secondary">{isGuest ? "guest" : "sso"}</Badge>
      {isZoomHost && (
        <IconButton label="Send app invitation" size="sm" disabled={isInviting} onClick={invite}>
          <Send size={16} />
        </IconButton>
      )}
    </li>
  );
});
