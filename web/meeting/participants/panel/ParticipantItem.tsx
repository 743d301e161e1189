import {
  type LucideIcon,
  MessageSquareText,
  Monitor,
  Pencil,
  Pin,
  SlidersHorizontal,
  Smartphone,
  Unplug,
} from "lucide-react";
import { memo, useState } from "react";
import { Avatar } from "../../../ui/Avatar";
import { Badge } from "../../../ui/Badge";
import { IconButton } from "../../../ui/IconButton";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { ParticipantType } from "../participantsState";
import { ParticipantPermissionsPopover } from "./ParticipantPermissionsPopover";
import type { ParticipantRow } from "./panelRules";

interface ParticipantItemProps extends ParticipantRow {
  meetingId: string;
  participantType: ParticipantType;
  /** This page receives the viewer's playback state. */
  watching: boolean;
  notConnected?: boolean;
  /** What they read in place of the video. */
  notice?: string;
  isOwn: boolean;
  canManage: boolean;
}

export const ParticipantItem = memo(function ParticipantItem({
  meetingId,
  participantType,
  watching,
  notConnected = false,
  notice,
  isOwn,
  canManage,
  ...row
}: ParticipantItemProps) {
  const hasSign = watching && participantType === ParticipantType.VIEWER;
  const WatchingSign = notice
    ? MessageSquareText
    : notConnected
      ? Unplug
      : row.isOnPhone
        ? Smartphone
        : Monitor;
  return (
    <li className="group/person flex min-h-[46px] items-center gap-3 rounded-md px-1.5 py-1">
      <Avatar name={row.name} colorKey={notConnected ? null : row.id}>
        {hasSign && <WatchingSign size={16} />}
      </Avatar>
      <div className="min-w-0 flex-1">
        <p
          className={mergeClassNames(
            "flex items-center gap-1.5 font-medium",
            notConnected && "text-ink-muted",
          )}
        >
          <span translate="no" className="truncate" title={row.name}>
            {row.name}
          </span>
          {isOwn && <span className="text-ink-muted">(You)</span>}
          {row.isAdmin && <Badge variant="secondary">admin</Badge>}
          {row.isGuest && <Badge variant="secondary">guest</Badge>}
        </p>
        {(notice ?? row.details) && (
          <p className="truncate text-body-xs text-ink-muted">{notice ?? row.details}</p>
        )}
      </div>
      {/* Both in one place: the pointer changes what stands there, not where things stand. */}
      <div className="grid shrink-0 items-center justify-items-end *:[grid-area:1/1] any-pointer-coarse:flex any-pointer-coarse:gap-2">
        {!row.isAdmin && <GrantedPermissions {...row} isHiddenOnHover={canManage && !isOwn} />}
        {canManage && !isOwn && <ManageButton meetingId={meetingId} row={row} />}
      </div>
    </li>
  );
});

const PERMISSION_SIGNS: {
  key: "canPresent" | "canDraw" | "canPinStream";
  label: string;
  Icon: LucideIcon;
}[] = [
  { key: "canPresent", label: "Can present", Icon: Monitor },
  { key: "canDraw", label: "Can draw", Icon: Pencil },
  { key: "canPinStream", label: "Can pin", Icon: Pin },
];

function GrantedPermissions({ isHiddenOnHover, ...row }: ParticipantRow & { isHiddenOnHover: boolean }) {
  return (
    <span
      className={mergeClassNames(
        "flex gap-2 text-ink-muted",
        isHiddenOnHover &&
          // Transparent, it lies over the button that takes its place.
          "pointer-events-none not-any-pointer-coarse:group-focus-within/person:opacity-0 not-any-pointer-coarse:group-hover/person:opacity-0 not-any-pointer-coarse:group-has-aria-expanded/person:opacity-0",
      )}
    >
      {PERMISSION_SIGNS.filter(({ key }) => row[key]).map(({ key, label, Icon }) => (
        <span key={key} role="img" aria-label={label} title={label}>
          <Icon size={16} />
        </span>
      ))}
    </span>
  );
}

function ManageButton({ meetingId, row }: { meetingId: string; row: ParticipantRow }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <ParticipantPermissionsPopover
      open={isOpen}
      onOpenChange={setOpen}
      participant={row}
      meetingId={meetingId}
    >
      <IconButton
        label={`Permissions of ${row.name}`}
        className={mergeClassNames(
          "not-any-pointer-coarse:opacity-0 not-any-pointer-coarse:focus-visible:opacity-100 not-any-pointer-coarse:group-hover/person:opacity-100",
          isOpen && "opacity-100!",
        )}
      >
        <SlidersHorizontal size={16} />
      </IconButton>
    </ParticipantPermissionsPopover>
  );
}
