import { requestPlatform } from "../api/requestPlatform";
import { readDrmPopupMark } from "../platform/drmPopup";
import { HOST_CAPABILITIES } from "../platform/hostCapabilities";
import { detectPlatform, getDeviceType, getOperatingSystem, type Platform } from "../platform/platform";
import type { HostMeetingUser } from "../stores/hostMeetingUser";
import type { CurrentIdentity } from "../stores/identityState";

export type MeetingSocketQuery = { meetingId: string } & Record<string, string>;

/** Identifies this participant among those of the host meeting; a guest supplies their own id. */
export function hostMeetingIdentity(
  identity: CurrentIdentity | null,
  hostUser: HostMeetingUser | null,
  platform: Platform,
): { id?: string; name?: string } {
  // A guest's id would never match one of the client's own participants.
  const usesOwnId = identity?.isGuest && !HOST_CAPABILITIES[platform].identifiesParticipants;
  const guest = usesOwnId ? identity : undefined;
  return { id: hostUser?.id ?? guest?.id, name: hostUser?.name ?? guest?.name };
}

/** The participant's fields in the event channel's handshake. */
export function meetingSocketQuery(
  meetingId: string,
  identity: CurrentIdentity | null,
  hostUser: HostMeetingUser | null,
  workspaceSlug: string | null,
): MeetingSocketQuery {
  const platform = detectPlatform();
  const inHost = hostMeetingIdentity(identity, hostUser, platform);
  const facts = {
    platform: requestPlatform(),
    platformUserId: inHost.id,
    platformUserName: inHost.name,
    deviceType: getDeviceType(),
    operatingSystem: getOperatingSystem(),
    workspaceSlug: identity?.isGuest ? undefined : workspaceSlug,
    isDrmPopup: readDrmPopupMark(),
  };
  const known = Object.entries(facts).filter((entry): entry is [string, string] => Boolean(entry[1]));
  return { meetingId, ...Object.fromEntries(known) };
}
