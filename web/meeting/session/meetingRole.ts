import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import {
  type MeetingPermissions,
  type MeetingRole,
  meetingPermissionsAtom,
  meetingRoleAtom,
} from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";

export const MEETING_PERMISSION_KEYS = ["canDraw", "canPresent", "canPinStream"] as const;

const ROLE_NAMES: Record<MeetingRole, readonly string[]> = {
  admin: ["host", "owner", "cohost", "co-host", "co_host", "moderator", "assistant", "panelist"],
  viewer: ["presenter", "publisher", "attendee", "guest", "viewer"],
};

/** What the host meetings call their people, in lower case. */
export const PLATFORM_ROLE_MAP: Readonly<Record<string, MeetingRole | undefined>> = Object.fromEntries(
  (Object.keys(ROLE_NAMES) as MeetingRole[]).flatMap((role) => ROLE_NAMES[role].map((name) => [name, role])),
);

export interface RoleSources {
  explicitRole?: MeetingRole | "" | null;
  externalRole?: string | null;
  fallbackRole?: MeetingRole | null;
}

export function resolveMeetingRole({ explicitRole, externalRole, fallbackRole }: RoleSources = {}) {
  const known = externalRole ? PLATFORM_ROLE_MAP[externalRole.toLowerCase()] : undefined;
  return explicitRole || known || fallbackRole || "viewer";
}

/** `meetingRoleAtom` is never empty: the host meeting's role doesn't count, and `enforcePermissions` is true. */
export function useMeetingRole() {
  const explicitRole = useAtomValue(meetingRoleAtom);
  const externalRole = useAtomValue(hostMeetingUserAtom)?.role;
  const held = useAtomValue(meetingPermissionsAtom);
  const can = (key: keyof MeetingPermissions) => held[key] === true;
  return {
    role: resolveMeetingRole({ explicitRole, externalRole }),
    enforcePermissions: Boolean(externalRole || explicitRole),
    permissions: MEETING_PERMISSION_KEYS.filter(can),
    can,
  };
}
