import { useEffect } from "react";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { detectPlatform } from "../../platform/platform";
import { hostMeetingIdentity } from "../../realtime/meetingSocketQuery";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { currentIdentityAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";

/** Sends the service what changed since the handshake, and again after a reconnect, which resets it. */
export function useAnnounceInMeeting(meetingId: string | undefined): void {
  const identity = useAtomValue(currentIdentityAtom);
  const hostUser = useAtomValue(hostMeetingUserAtom);
  const isUser = identity !== null && !identity.isGuest;
  const { resolvedSlug } = useCurrentWorkspace(isUser);
  const { isConnected, sendMessage } = useParticipantsMessages(meetingId);
  const workspaceSlug = isUser ? resolvedSlug : null;
  const platformUserId = hostMeetingIdentity(identity, hostUser, detectPlatform()).id;

  useEffect(() => {
    if (isConnected && workspaceSlug) sendMessage("set-workspace", { workspaceSlug });
  }, [isConnected, workspaceSlug, sendMessage]);
  useEffect(() => {
    if (isConnected && platformUserId) sendMessage("update-platform-user-id", { platformUserId });
  }, [isConnected, platformUserId, sendMessage]);
}
