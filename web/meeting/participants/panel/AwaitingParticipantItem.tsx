import { memo } from "react";
import { Avatar } from "../../../ui/Avatar";
import { Badge } from "../../../ui/Badge";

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
  return (
    <li className="flex min-h-[46px] items-center gap-3 px-1.5 py-1">
      <Avatar name={name} colorKey={id} />
      <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
      <Badge variant="secondary">{isGuest ? "guest" : "sso"}</Badge>
    </li>
  );
});
